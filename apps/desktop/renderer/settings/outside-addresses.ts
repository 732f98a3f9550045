// Where the settings lead out of the application. What has an empty address cannot be pressed.

export const HOMEPAGE_URL = "";
export const DEVELOPER_URL = "";
export const FEEDBACK_URL = "";
/** The number of the community's chat group. */
export const QQ_GROUP = "";

/** What the author's account has used of its monthly credits. */
export const GOOGLE_ONE_AI_ACTIVITY_URL = "";
/** How the command-line agent tells what is left of its quota. */
export const AGY_USAGE_GUIDE_URL = "";
export const GEMINI_SETTINGS_URL = "https://gemini.google.com/app";

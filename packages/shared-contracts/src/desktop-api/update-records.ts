/**
 * Describes the outcome of one update check and the events reported while an update is looked for
 * and downloaded. Both are unions, told apart by `status` and by `type`, so a field may be read
 * only after narrowing.
 */
export type UpdateCheckResult =
  /** The development build never looks for updates. */
  | { status: "dev"; currentVersion: string }
  | { status: "up-to-date"; currentVersion: string; latestVersion: string }
  | {
      status: "available";
      currentVersion: string;
      latestVersion: string;
      isMajor: boolean;
      releaseNotes?: string;
      downloadUrl: string;
      /** The author has to download it by hand. */
      manual?: boolean;
    }
  | { status: "error"; message: string };

export type UpdateEvent =
  | { type: "checking" }
  | {
      type: "available";
      currentVersion: string;
      latestVersion: string;
      isMajor: boolean;
      releaseNotes?: string;
      manual?: boolean;
      /**
       * Optional here, though an available check result must carry it.
       */
      downloadUrl?: string;
    }
  | { type: "not-available"; currentVersion: string }
  /** Whole percents. */
  | { type: "download-progress"; percent: number }
  | { type: "downloaded"; latestVersion: string }
  | { type: "error"; message: string };

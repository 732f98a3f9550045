/** What the pages of a packaged build may load and run. */
export const CSP = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  "img-src 'self' data: brimel-file:",
  "connect-src 'self' https:",
].join("; ");

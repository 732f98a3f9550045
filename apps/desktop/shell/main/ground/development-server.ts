/** Where the development build loads its pages from. Every other build carries its pages and leaves this undefined. */
export const DEVELOPMENT_SERVER = process.env.BRIMEL_DEV_SERVER || undefined;

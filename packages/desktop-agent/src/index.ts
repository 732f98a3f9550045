// The one public entry of the agent package.
export * from "./files/atomic-write";
export * from "./files/decode-text";

// The one public entry of the contracts: main process and pages import from here.
// One line a file, grouped by folder, so that a name given twice is a type error.
export * from "./record-rules/vocabulary";

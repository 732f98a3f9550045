/**
 * Types the script's build function, whose promise carries no value.
 */
export declare function buildToolServer(outDir: string): Promise<void>;

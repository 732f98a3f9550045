/*
 * Tells TypeScript that `interfaceTexts` from the script is a Vite plugin.
 */
import type { Plugin } from "vite";

export declare const interfaceTexts: Plugin;

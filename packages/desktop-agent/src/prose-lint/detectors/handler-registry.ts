/*
 * Maps the name a handler rule carries to the function that does its detecting. The rule scan
 * looks names up here and takes an unknown one as no findings.
 */
import type { HandlerName } from "../rules/handler-names";
import type { HandlerDetector } from "./handler-context";
import { findLongParagraph } from "./long-paragraph";
import { findLowConnectiveDensity } from "./low-connective-density";
import { findNotIsComparisons } from "./not-is-comparison";
import { findOvercompressedProse } from "./overcompressed-prose";
import { findPeriodStutter } from "./period-stutter";
import { findQuoteEmphasis } from "./quote-emphasis";

/**
 * The record type demands an entry for every HandlerName, so a new name will not compile without
 * its detector.
 */
const detectors: Record<HandlerName, HandlerDetector> = {
  "not-is-comparison": findNotIsComparisons,
  "period-stutter": findPeriodStutter,
  "overcompressed-prose": findOvercompressedProse,
  "low-connective-density": findLowConnectiveDensity,
  "quote-emphasis": findQuoteEmphasis,
  "long-paragraph": findLongParagraph,
};

/** By the name that a handler rule gives. */
export const HANDLER_REGISTRY: ReadonlyMap<string, HandlerDetector> = new Map(Object.entries(detectors));

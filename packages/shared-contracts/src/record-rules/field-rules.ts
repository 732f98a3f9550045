import { z } from "zod";

/** A text with at least one character; blanks count. */
export const nonEmptyText = z.string().min(1);

/** A text without the blanks around it. Blanks alone are refused. */
export const trimmedText = z.string().trim().min(1);

/** A whole number of at least 0, such as a version or an order. */
export const countFromZero = z.number().int().min(0);

/** A real number from 0 to 1. */
export const unitInterval = z.number().min(0).max(1);

/** An ISO 8601 date and time in UTC, "T" between them and a final "Z"; other offsets are refused. */
export const utcDateTime = z.iso.datetime();

/** Who changed a ledger field last. */
export const ledgerUpdatedBySchema = z.enum(["user", "agent", "sync"]);

/** The pair that every versioned ledger field carries beside its lists. Reducers return both unchanged. */
export const ledgerStamp = {
  version: countFromZero.default(0),
  updatedBy: ledgerUpdatedBySchema.default("agent"),
};

/** Any keys with any values, stored whole and unchanged. */
export const freeMap = z.record(z.string(), z.unknown());

import { type ProjectDocument, projectDocumentSchema } from "@tessary/shared-contracts";
import { writeChangedField } from "./changed-field-text";
import { checkChanges } from "./check-changes";
import { encodeYaml } from "./yaml-text";

const FIELDS = Object.keys(projectDocumentSchema.shape) as (keyof ProjectDocument)[];

/**
 * The fields of documents that passed the check, with their names. A change of a document shares most fields with it:
 * those need not be checked and written out again, which takes seconds for a long novel.
 */
const checkedFields = new WeakMap<object, string>();
/** In UTF-8, as they go into a file. */
const fieldTexts = new WeakMap<object, Uint8Array>();

/** Freezes a document that passed the check, through and through, since everyone who loads it gets the same one. */
export function seal(document: ProjectDocument): ProjectDocument {
  freeze(document);
  for (const [field, value] of Object.entries(document)) if (value) checkedFields.set(value, field);
  return document;
}

/**
 * Answers a sealed copy with today's fields in their order; throws when the document is not valid. What it shares with
 * `former`, a sealed one, is not checked again.
 */
export function checkDocument(document: ProjectDocument, former?: ProjectDocument): ProjectDocument {
  const known: { [Field in keyof ProjectDocument]?: true } = {};
  for (const field of FIELDS) if (checkedFields.get(document[field] ?? {}) === field) known[field] = true;
  const { data: changed, error } = checkChanges(projectDocumentSchema.omit(known), document, former);
  if (error) throw error;
  const fields: Partial<ProjectDocument> = { ...document, ...changed };
  const present = FIELDS.filter((field) => fields[field] !== undefined);
  return seal(Object.fromEntries(present.map((field) => [field, fields[field]])) as ProjectDocument);
}

/** The content of a sealed document's file. */
export const writeDocument = (document: ProjectDocument): Uint8Array => Buffer.concat(documentTexts(document));

/** The same by field. What the document shares with `former`, which was written before, is copied. */
export function documentTexts(document: ProjectDocument, former?: ProjectDocument): Uint8Array[] {
  return Object.entries(document).map(([field, value]) => {
    const text = fieldTexts.get(value) ?? writeChange(field, value, former) ?? writeField(field, value);
    fieldTexts.set(value, text);
    return text;
  });
}

function writeChange(field: string, value: object, former: Record<string, object> = {}): Uint8Array | undefined {
  const formerValue = former[field];
  const text = formerValue && fieldTexts.get(formerValue);
  return text && writeChangedField(field, value, { value: formerValue, text });
}

export function writeField(field: string, value: object): Uint8Array {
  return encodeYaml({ [field]: value });
}

/** Spares the next save the work of writing out a field that it does not change. */
export function keepFieldText(value: object, text: Uint8Array): void {
  fieldTexts.set(value, text);
}

/** What is frozen already is not looked at again. */
export function freeze(value: unknown): void {
  if (typeof value !== "object" || value === null || Object.isFrozen(value)) return;
  Object.freeze(value);
  for (const item of Object.values(value)) freeze(item);
}

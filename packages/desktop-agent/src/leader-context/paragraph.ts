/** One line for the model that takes several in the source. What is filled in keeps its own line breaks. */
export function paragraph(source: TemplateStringsArray, ...values: (string | number | boolean)[]): string {
  const [first = "", ...rest] = source.map((text) => text.replace(/\n\s*/g, ""));
  return rest.reduce((line, text, at) => `${line}${values[at]}${text}`, first);
}

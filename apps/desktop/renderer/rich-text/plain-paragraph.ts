/** Han characters with their punctuation, letters and digits: nothing that means something in Markdown, wherever it stands. */
const PLAIN = /^[\u3001-\u3029\u4E00-\u9FFF\uFF01-\uFF5E“”‘’—…A-Za-z0-9]+$/;

/** Whether a paragraph reads the same in Markdown and in the editor. */
export const isPlainParagraph = (text: string): boolean => PLAIN.test(text);

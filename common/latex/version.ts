/** Identifies the text that a manuscript review is based on. Compared as a text, and parsed as JSON. */
export const latexReviewVersion = (path: string, version: number) => JSON.stringify([path, version])

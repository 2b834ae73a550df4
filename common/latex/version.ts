/** Names the text that a manuscript review was made of. Compared as text, and read back as JSON. */
export const latexReviewVersion = (path: string, version: number) => JSON.stringify([path, version])

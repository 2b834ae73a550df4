// Types for the package "word-extractor", included by the tsconfig.json of each process. Only the part that extracts
// the text from the streams is used.

declare module "word-extractor/lib/word-ole-extractor.js" {
  interface Options {
    /** Replaces typographic quotation marks and dashes, which Chinese uses too, by ASCII characters. */
    filterUnicode: boolean
  }

  interface Document {
    getBody(options: Options): string
    getFootnotes(options: Options): string
    getEndnotes(options: Options): string
    getAnnotations(options: Options): string
    getTextboxes(options: Options & { includeHeadersAndFooters: boolean }): string
  }

  export default class WordOleExtractor {
    /** The text in the order of the file. Its characters are counted over all pieces. */
    _pieces: { text: string; startCp: number; endCp: number; startFilePos: number; bpc: 1 | 2 }[]
    /** How many characters each part of the document has. */
    _boundaries: Record<string, number>
    /** Erases what was deleted while changes were tracked. */
    writeCharacterProperties(file: Uint8Array, table: Uint8Array): void
    /** Called when all of the file has been read. */
    buildDocument(): Document
    extractWordDocument(file: unknown, stream: Uint8Array): Promise<Document>
    documentStream(file: unknown, name: string): Promise<unknown>
    streamBuffer(stream: unknown): Promise<Uint8Array>
  }
}

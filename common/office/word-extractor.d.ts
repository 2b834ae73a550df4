// The package has no types, so the tsconfig.json of each process includes these. Only the part that reads the text out of
// the streams is used.

declare module "word-extractor/lib/word-ole-extractor.js" {
  interface Options {
    /** Makes plain quotes and hyphens of Chinese ones. */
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
    extractWordDocument(file: unknown, stream: Uint8Array): Promise<Document>
    documentStream(file: unknown, name: string): Promise<unknown>
    streamBuffer(stream: unknown): Promise<Uint8Array>
  }
}

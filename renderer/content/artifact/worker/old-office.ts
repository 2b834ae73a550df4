// Reads office files from before 2007. Each kind loads only its own library.

import { serveWorkerJob } from "#renderer/content/artifact/worker/serve.ts"

const READERS = {
  word: async (bytes: Uint8Array) => (await import("#common/old-office/old-document.ts")).readOldDocument(bytes),
  presentation: async (bytes: Uint8Array) => (await import("#common/old-office/old-slides.ts")).readOldSlides(bytes)
}

export type OldKind = keyof typeof READERS
export type OldFile<Kind extends OldKind> = Awaited<ReturnType<(typeof READERS)[Kind]>>

serveWorkerJob(({ kind, bytes }: { kind: OldKind; bytes: Uint8Array }): Promise<unknown> => READERS[kind](bytes))

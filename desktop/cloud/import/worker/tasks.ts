// Work that would block all windows if the main thread did it. Each task loads its code only when it runs.

import type { SourceFile, SourceRequest } from "#desktop/cloud/import/latex/source/source.ts"

export const TASKS = {
  prepareLatex: async (request: SourceRequest) =>
    (await import("#desktop/cloud/import/latex/source/prepare.ts")).prepareSource(request),
  zipLatex: async (files: SourceFile[]) =>
    (await import("#desktop/cloud/import/latex/source/archive.ts")).zipLatexSource(files),
  convertSheet: async ({ name, bytes }: { name: string; bytes: Uint8Array }) =>
    (await import("#desktop/cloud/import/sheet/convert.ts")).spreadsheetBody(name, bytes)
}

export type Task = keyof typeof TASKS
export type TaskInput<Name extends Task> = Parameters<(typeof TASKS)[Name]>[0]
export type TaskResult<Name extends Task> = Awaited<ReturnType<(typeof TASKS)[Name]>>

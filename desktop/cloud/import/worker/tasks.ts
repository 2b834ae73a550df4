// Work that would block all windows if the main thread did it. Each task loads its code only when it runs.

import type { Report } from "#desktop/cloud/import/context.ts"
import type { zipLatexSource } from "#desktop/cloud/import/latex/source/archive.ts"
import type { SourceRequest } from "#desktop/cloud/import/latex/source/source.ts"

export const TASKS = {
  prepareLatex: async (request: SourceRequest) =>
    (await import("#desktop/cloud/import/latex/source/prepare.ts")).prepareSource(request),
  zipLatex: async (request: Parameters<typeof zipLatexSource>[0], report: Report) =>
    (await import("#desktop/cloud/import/latex/source/archive.ts")).zipLatexSource(request, report),
  convertSheet: async ({ name, bytes }: { name: string; bytes: Uint8Array }) =>
    (await import("#desktop/cloud/import/sheet/convert.ts")).spreadsheetBody(name, bytes)
}

export type Task = keyof typeof TASKS
export type TaskInput<Name extends Task> = Parameters<(typeof TASKS)[Name]>[0]
export type TaskResult<Name extends Task> = Awaited<ReturnType<(typeof TASKS)[Name]>>
export type Message<Name extends Task> = { fraction: number } | { result: TaskResult<Name> }

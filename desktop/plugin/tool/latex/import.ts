/*
 * Imports a LaTeX source from the user's disk as a tool call. The path is resolved and permission
 * to read it is asked first; then importSelectedLatexSource does the work. It gets a callback for
 * its own question, which first asks to read the files that the question lists.
 */
import { stat } from "node:fs/promises"
import { dirname, join } from "node:path"
import * as z from "zod/mini"
import type { ImportAsk } from "#desktop/cloud/import/context.ts"
import { importSelectedLatexSource } from "#desktop/cloud/import/latex/import.ts"
import { pathIn } from "#desktop/plugin/tool/file.ts"
import { tool } from "#desktop/plugin/tool/tool.ts"

export const latexImport = tool({
  description: `Imports local LaTeX into a project and opens it for the user. The local files are not changed.
source: a main .tex file (imports it and the files it references; prefer this), a source folder, or a .zip. Hidden files, keys and build outputs are left out, except from a .zip.
project_id: upload into this project instead of creating one. Existing files are never overwritten. Not for a .zip.
title: of the new project; by default the folder's name.
allow_incomplete: import although referenced files are missing. Set it only after the user has agreed.`,
  args: {
    source: z.string().check(z.minLength(1)),
    project_id: z.optional(z.string()),
    title: z.optional(z.string().check(z.maxLength(200))),
    allow_incomplete: z.optional(z.boolean())
  },
  async call({ source: inputPath, project_id: projectID, title, allow_incomplete: allowIncomplete }, scope) {
    const { client, context, options } = scope
    const source = pathIn(context, inputPath)
    await context.askToReadFiles([source])

    async function ask(request: ImportAsk) {
      // The agent can read the project. A main file may refer to others that it may not read.
      const root = (await stat(source)).isDirectory() ? source : dirname(source)
      // The listed paths are joined to the source folder, or to the folder of the source file: for
      // /work/main.tex, "figures/a.png" becomes /work/figures/a.png.
      await context.askToReadFiles(request.metadata.files.map((path) => join(root, path)))
      await context.ask(request)
    }

    // excludePrivate is fixed here and is no argument of the tool, so the model can't switch it
    // off.
    const input = { source, projectID, title, allowIncomplete, excludePrivate: true, accountID: options.userID }
    return importSelectedLatexSource(client, input, { abort: context.abort, ask, metadata: context.metadata })
  }
})

// The data files that the PDF reader fetches at run time, copied from its package.

import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import type { Plugin } from "vite"
import { pageFileHeaders } from "#common/network/page-file.ts"

export const pdfData: Plugin = {
  name: "pdf-data",
  configureServer(server) {
    const files = copiedFiles()
    server.middlewares.use((request, response, next) => {
      const name = request.url?.slice(1) ?? ""
      const file = files.get(name)
      if (file) response.writeHead(200, pageFileHeaders(name)).end(readFileSync(file))
      else next()
    })
  },
  generateBundle() {
    for (const [fileName, file] of copiedFiles()) this.emitFile({ type: "asset", fileName, source: readFileSync(file) })
  }
}

const reader = join(import.meta.dirname, "../../node_modules/pdfjs-dist")

/**
 * Maps each address to its file: character maps, fonts, colour profiles and image decoders. The engine for scripts
 * inside PDFs is left out.
 */
const copiedFiles = () =>
  new Map<string, string>(
    ["cmaps", "standard_fonts", "iccs", "wasm"].flatMap((folder) =>
      readdirSync(join(reader, folder))
        .filter((name) => !/quickjs/i.test(name))
        .map((name) => [`pdf/${folder}/${name}`, join(reader, folder, name)] as const)
    )
  )

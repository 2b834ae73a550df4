import http from "node:http"
import { defineConfig, type Plugin } from "rolldown"

/** An import of "node:http" also loads the whole of Node's fetch, for the sake of names that nobody takes from there. */
const { WebSocket: _, CloseEvent: _close, MessageEvent: _message, ...names } = Object.getOwnPropertyDescriptors(http)
const httpAlone: Plugin = {
  name: "http-alone",
  resolveId: (id) => (/^(node:)?http$/.test(id) ? "\0http" : null),
  load: (id) => {
    if (id !== "\0http") return null
    return `const http = process.getBuiltinModule("http")
      export default http
      export const { ${Object.keys(names).join()} } = http`
  }
}

// A release is one program, whose parts are loaded when they are needed, beside the packages that carry binaries.
export default defineConfig({
  input: "server/main.ts",
  platform: "node",
  output: { dir: "dist", format: "esm", minify: true, sourcemap: true, cleanDir: true },
  external: ["@vscode/ripgrep", "tree-sitter-bash", "tree-sitter-powershell", "web-tree-sitter"],
  plugins: [httpAlone],
  // The other build of jsonc-parser finds its own files by a trick that no bundler sees through.
  resolve: { mainFields: ["module", "main"] }
})

import { defineConfig } from "rolldown"

// A release is one program, whose parts are loaded when they are needed, beside the packages that carry binaries.
export default defineConfig({
  input: "server/main.ts",
  platform: "node",
  output: { dir: "dist", format: "esm", minify: true, sourcemap: true, cleanDir: true },
  external: ["@vscode/ripgrep", "tree-sitter-bash", "tree-sitter-powershell", "web-tree-sitter"],
  // The other build of jsonc-parser finds its own files by a trick that no bundler sees through.
  resolve: { mainFields: ["module", "main"] }
})

import { defineConfig } from "rolldown"

// A release is one file beside the packages that carry binaries.
export default defineConfig({
  input: "server/main.ts",
  platform: "node",
  output: { dir: "dist", format: "esm", minify: true, sourcemap: true },
  external: ["@vscode/ripgrep", "tree-sitter-bash", "tree-sitter-powershell", "web-tree-sitter"]
})

// Lets Electron's Node import TypeScript modules, which other builds of Node can do themselves.

import { readFileSync } from "node:fs"
import { registerHooks } from "node:module"
import { fileURLToPath } from "node:url"
import { withoutTypes } from "#server/runtime/typescript/types.ts"

registerHooks({
  load: (url, context, next) => {
    if (!/^file:.*\.m?ts($|[?#])/.test(url)) return next(url, context)
    const code = readFileSync(fileURLToPath(url), "utf8")
    const source = withoutTypes(code, { ecmaVersion: "latest", sourceType: "module", locations: true })
    return { format: "module", source, shortCircuit: true }
  }
})

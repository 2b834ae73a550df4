// Everything that the local services answer. The first row that fits a request takes it.

import { accountRoutes } from "#desktop/local/account/routes.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { type Route, route } from "#desktop/local/http/route.ts"
import { knowledgeRoutes } from "#desktop/local/knowledge/routes.ts"
import { latexRoutes } from "#desktop/local/latex/routes.ts"
import type { Services } from "#desktop/local/services.ts"
import { compileRoutes } from "#desktop/local/tex/routes.ts"

export const localRoutes = (services: Services): Route[] => [
  ...accountRoutes(services),
  ...latexRoutes(services, services.compiler),
  ...compileRoutes(services),
  ...knowledgeRoutes(services),
  ...EMPTY,
  ...UNAVAILABLE
]

/** Truthfully nothing. A failure here would be shown again at every visit. */
const EMPTY = [
  // Every new conversation probes the connection with this one.
  route("GET", "/writing/me/usage/tokens", () => ({ billing: { error: "unavailable" } })),
  route("GET", "/writing/projects", () => ({ projects: [] })),
  route("GET", "/writing/shared-projects", () => ({ projects: [] })),
  route("GET", "/writing/documents", () => ({ documents: [] })),
  route("GET", "/subscription/list", () => ({ items: [], total: 0, total_pages: 0 }))
]

/** What only a cloud can do. */
const UNAVAILABLE = [
  "/writing/{*rest}",
  "/subscription/browse/{*rest}",
  "/agent/{*rest}",
  "/account/coins/history",
  "/orrinford/{*rest}",
  "/scholar/{*rest}",
  "/grants/{*rest}",
  "/latex/projects/{id}/images",
  "/rest/v1/conversations"
].map((path) =>
  route("ANY", path, () => {
    throw new HttpError("unavailable", "This needs a cloud")
  })
)

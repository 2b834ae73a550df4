// Everything that the local services answer. The first row that fits a request takes it.

import { accountRoutes } from "./account/routes.ts"
import { HttpError } from "./http/error.ts"
import { type Route, route } from "./http/route.ts"
import { knowledgeRoutes } from "./knowledge/routes.ts"
import { latexRoutes } from "./latex/routes.ts"
import type { Services } from "./services.ts"
import { compileRoutes } from "./tex/routes.ts"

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

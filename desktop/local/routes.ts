// All routes of the local services. The first one that matches a request handles it.

import { accountRoutes } from "#desktop/local/account.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { type Route, route } from "#desktop/local/http/route.ts"
import { knowledgeRoutes } from "#desktop/local/knowledge/routes.ts"
import { archiveRoutes } from "#desktop/local/latex/archive/routes.ts"
import { fileRoutes } from "#desktop/local/latex/files/routes.ts"
import { nativeRoutes } from "#desktop/local/latex/native/routes.ts"
import { projectRoutes } from "#desktop/local/latex/projects/routes.ts"
import { proposalRoutes } from "#desktop/local/latex/proposals/routes.ts"
import type { Services } from "#desktop/local/services.ts"
import { compileRoutes } from "#desktop/local/tex/routes.ts"

export const localRoutes = (services: Services): Route[] => [
  ...accountRoutes(services),
  ...projectRoutes(services.latex),
  ...fileRoutes(services.latex, services.files),
  ...archiveRoutes(services.latex, services.directory),
  ...proposalRoutes(services.latex),
  ...nativeRoutes(services.latex, services.compiler),
  ...compileRoutes(services),
  ...knowledgeRoutes(services),
  ...EMPTY_LIST_ROUTES,
  ...UNAVAILABLE_ROUTES
]

/** Lists that are always empty without a cloud. An error would be shown to the user at each visit. */
const EMPTY_LIST_ROUTES = [
  // New conversations use this request to check the connection.
  route("GET", "/writing/me/usage/tokens", () => ({ billing: { error: "unavailable" } })),
  route("GET", "/writing/projects", () => ({ projects: [] })),
  route("GET", "/writing/shared-projects", () => ({ projects: [] })),
  route("GET", "/writing/documents", () => ({ documents: [] })),
  route("GET", "/subscription/list", () => ({ items: [], total: 0, total_pages: 0 }))
]

/** Features that need a cloud. */
const UNAVAILABLE_ROUTES = [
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

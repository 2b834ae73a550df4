import { route } from "#desktop/local/http/route.ts"
import { archiveRoutes } from "#desktop/local/latex/archive/routes.ts"
import { fileRoutes } from "#desktop/local/latex/files/routes.ts"
import type { Latex } from "#desktop/local/latex/latex.ts"
import type { Compiles } from "#desktop/local/latex/native/compiles.ts"
import { nativeRoutes } from "#desktop/local/latex/native/routes.ts"
import { projectRoutes } from "#desktop/local/latex/projects/routes.ts"
import { proposalRoutes } from "#desktop/local/latex/proposals/routes.ts"
import type { FileAddresses } from "#desktop/local/storage/files.ts"

export const latexRoutes = ({ latex, files }: { latex: Latex; files: FileAddresses }, compiles: Compiles) => [
  ...projectRoutes(latex),
  ...fileRoutes(latex, files),
  ...archiveRoutes(latex),
  ...proposalRoutes(latex),
  ...nativeRoutes(latex, compiles),
  route("GET", "/latex/hocuspocus/auth", ({ query }) => {
    const fileID = query.get("file_id") ?? ""
    return { file_id: fileID, project_id: latex.texts.requireEditable(fileID).projectID, role: "owner" }
  })
]

import { route } from "../http/route.ts"
import type { FileAddresses } from "../storage/files.ts"
import { archiveRoutes } from "./archive/routes.ts"
import { fileRoutes } from "./files/routes.ts"
import type { Latex } from "./latex.ts"
import type { Compiles } from "./native/compiles.ts"
import { nativeRoutes } from "./native/routes.ts"
import { projectRoutes } from "./projects/routes.ts"
import { proposalRoutes } from "./proposals/routes.ts"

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

import { route } from "../http/route.ts"
import type { FileAddresses } from "../storage/files.ts"
import { fileRoutes } from "./files/routes.ts"
import type { Latex } from "./latex.ts"
import { projectRoutes } from "./projects/routes.ts"

export const latexRoutes = ({ latex, files }: { latex: Latex; files: FileAddresses }) => [
  ...projectRoutes(latex),
  ...fileRoutes(latex, files),
  route("GET", "/latex/hocuspocus/auth", ({ query }) => {
    const fileID = query.get("file_id") ?? ""
    return { file_id: fileID, project_id: latex.texts.requireEditable(fileID).projectID, role: "owner" }
  })
]

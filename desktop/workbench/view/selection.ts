// Converts between the selection in the project manager and the address of its page.

import type { ManagerProduct, ManagerSelection } from "#common/bridge/views.ts"
import { isUUID, recordOf } from "#common/json.ts"

const PATHS = { writing: "/", latex: "/latex" }

export function managerAddress(home: string, product: ManagerProduct, selection: unknown) {
  const { documentID, projectID, path } = recordOf(selection)
  const url = new URL(PATHS[product], home)
  const query = { desktop_manager: product, doc: documentID, project: projectID, file: path }
  for (const [name, value] of Object.entries(query)) if (value) url.searchParams.set(name, String(value))
  return url.href
}

/** Reads the selection from an address. */
export function managerSelection(home: string, address: string, product: ManagerProduct): ManagerSelection {
  const url = URL.parse(address)
  if (url?.origin !== new URL(home).origin || url.pathname !== PATHS[product]) return {}
  const documentID = url.searchParams.get("doc")
  const projectID = url.searchParams.get("project")
  const path = url.searchParams.get("file") || "main.tex"
  if (product === "writing") return isUUID(documentID) ? { documentID } : {}
  return isUUID(projectID) && isWithinProject(path) ? { projectID, path } : {}
}

const isWithinProject = (path: string) =>
  !path.includes("\\") && path.split("/").every((segment) => segment !== "" && segment !== "..")

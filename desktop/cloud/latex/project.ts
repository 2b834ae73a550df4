// Reads LaTeX projects and lists of their files from the service.

import { optionalText, recordOf, textOf, withoutAbsent } from "#common/json.ts"
import { LATEX_ROLES, type LatexFile, type LatexProject } from "#common/latex/records.ts"
import { isPositiveInteger, resourceRows } from "#desktop/cloud/answer.ts"
import { type CallOptions, ecosystem } from "#desktop/cloud/capability/call.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

/** Returns a page of projects. A page with fewer than `limit` rows is the last one. */
export async function latexProjects(cloud: Cloud, slice: { offset: number; limit: number }, options?: CallOptions) {
  const answer = await ecosystem(cloud, "latex.projects", slice, options)
  // Unlike `latexFiles`, this fails as a whole if one row has no id, because `projectOf` throws.
  return resourceRows(answer, "projects", "items").map(projectOf)
}

export const latexProject = async (cloud: Cloud, projectID: string, options?: CallOptions) =>
  projectOf(await ecosystem(cloud, "latex.project", { project_id: projectID }, options))

export async function latexFiles(cloud: Cloud, projectID: string, options?: CallOptions) {
  const answer = await ecosystem(cloud, "latex.files", { project_id: projectID }, options)
  // `fileOf` returns undefined for a row without an id or a path, and the empty array makes
  // `flatMap` drop that row. The rest of the listing stays usable.
  return resourceRows(answer, "files").flatMap((row) => fileOf(row) ?? [])
}

export const latexRead = (cloud: Cloud, projectID: string, path: string, options?: CallOptions) =>
  ecosystem(cloud, "latex.read", { project_id: projectID, path }, options)

/**
 * Fields are accepted in camel case and in snake case, and the camel-case one wins if both are
 * present. A role that isn't in `LATEX_ROLES` is left out, as if none had been sent.
 */
export function projectOf(answer: unknown): LatexProject {
  const row = recordOf(answer)
  const id = optionalText(row["id"])
  if (!id) throw new Error("LaTeX 项目格式异常")
  return {
    id,
    title: String(row["title"] ?? row["name"] ?? "LaTeX"),
    engine: textOf(row["engine"]),
    ...withoutAbsent({
      mainFile: optionalText(row["mainFile"] ?? row["main_file"]),
      updatedAt: optionalText(row["updatedAt"] ?? row["updated_at"]),
      myRole: LATEX_ROLES.find((role) => role === (row["myRole"] ?? row["my_role"]))
    })
  }
}

/**
 * A project without a known role counts as read-only.
 */
export const mayWrite = ({ myRole }: LatexProject) => myRole === "owner" || myRole === "editor"

/** Callers must check first that the id is a UUID. */
export const projectRoute = (projectID: string) => `/latex/projects/${projectID}`

/**
 * The name is the part after the last slash: "图/a.png" gives "a.png". Without a slash,
 * `lastIndexOf` returns -1 and the slice starts at 0, so the whole path is the name. A path that
 * ends in a slash would give an empty name, so it is used whole.
 */
function fileOf(answer: unknown): LatexFile | undefined {
  const row = recordOf(answer)
  const id = optionalText(row["id"])
  const path = optionalText(row["path"] ?? row["file_path"])
  // A version that isn't a positive integer is left out, but the file stays in the list.
  const version = row["version"]
  if (!id || !path) return undefined
  return {
    id,
    path,
    name: path.slice(path.lastIndexOf("/") + 1) || path,
    ...withoutAbsent({ mimeType: optionalText(row["mime_type"]) }),
    ...(isPositiveInteger(version) && { version }),
    ...(row["is_directory"] === true && { directory: true })
  }
}

// Defines what a picker of directories, or of files below a base, shows and lets the user choose. A tree path is
// relative to the current directory; that of a directory ends with "/".

import type { EntryType } from "#common/records/file.ts"
import {
  displayPickerPath,
  joinPickerPath,
  nativePickerPath,
  pickerRelativePath,
  treePathWithin,
  trimSlashes
} from "#renderer/dialogs/directory/path.ts"
import { getFilename } from "#renderer/kit/path.ts"

interface PickerNode {
  name: string
  type: EntryType
}

export interface PickerPolicy {
  includeFiles: boolean
  action: EntryType
  /** Returns the tree paths of the nodes to show. */
  entries(parent: string, nodes: readonly PickerNode[]): string[]
  /** Returns undefined if the picker may not go there. */
  navigation(path: string): string | undefined
  /** Returns the answer that confirming would give. */
  result(root: string, selection: string, rootValid: boolean): string | undefined
  selection(root: string, treePath: string): string | undefined
}

export function pickerMode(mode: EntryType | undefined, base?: string): PickerPolicy {
  if (mode === "file")
    return {
      includeFiles: true,
      action: "file",
      entries: treeEntries,
      navigation: (path) => (treePathWithin(base, path) ? path : undefined),
      result: (_root, selection) => selection || undefined,
      selection: (root, path) => (treePathWithin(base, root) ? selectedTreePath(root, path, "file", base) : undefined)
    }
  return {
    includeFiles: false,
    action: "directory",
    entries: (parent, nodes) =>
      treeEntries(
        parent,
        nodes.filter((node) => node.type === "directory")
      ),
    navigation: (path) => path,
    result: (root, selection, rootValid) => (rootValid && (selection || nativePickerPath(root))) || undefined,
    selection: (root, path) => selectedTreePath(root, path, "directory")
  }
}

function treeEntries(parent: string, nodes: readonly PickerNode[]) {
  const folder = trimSlashes(parent)
  const prefix = folder && `${folder}/`
  return nodes.map(({ name, type }) => (type === "directory" ? `${prefix}${name}/` : prefix + name))
}

export const absoluteTreePath = (root: string, treePath: string) => joinPickerPath(root || "/", treePath)

function selectedTreePath(root: string, treePath: string, mode: EntryType, base?: string) {
  if (treePath.endsWith("/") !== (mode === "directory")) return undefined
  const absolute = absoluteTreePath(root, treePath)
  if (mode === "directory") return nativePickerPath(absolute)
  return base ? pickerRelativePath(base, absolute) : treePath
}

/** Returns a directory for a flat list, with every spelling by which a filter should find it. */
export function toRow<Group>(path: string, home: string, group: Group) {
  const absolute = displayPickerPath(path, "", home)
  const forms = [absolute, displayPickerPath(path, "~", home)].flatMap((form) => [form, form.replace(/([^/])$/, "$1/")])
  return { absolute, search: [...new Set([...forms, getFilename(path)])].filter(Boolean).join("\n"), group }
}

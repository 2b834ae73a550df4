// What can be said about a path without looking at the disk.

import { extname, isAbsolute, relative, sep } from "node:path"

/** Whether the path is the parent or lies below it. */
export const contains = (parent: string, path: string) => {
  const way = relative(parent, path)
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

const mimeTypes: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".svg": "image/svg+xml",
  ".pdf": "application/pdf",
  ".doc": "application/msword",
  ".docx": "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  ".xls": "application/vnd.ms-excel",
  ".xlsx": "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  ".ppt": "application/vnd.ms-powerpoint",
  ".pptx": "application/vnd.openxmlformats-officedocument.presentationml.presentation"
}

/** The media type that a file's name tells of. */
export const mimeType = (name: string) => mimeTypes[extname(name).toLowerCase()] ?? "application/octet-stream"

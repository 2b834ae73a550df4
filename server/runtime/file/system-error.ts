import { PlatformError } from "effect"

/** Turns an error of Node into one like those of the platform's file functions. */
export const systemError = (method: string, pathOrDescriptor: string) => (cause: unknown) =>
  PlatformError.systemError({
    _tag: tags[(cause as NodeJS.ErrnoException).code ?? ""] ?? "Unknown",
    module: "FileSystem",
    method,
    pathOrDescriptor,
    cause
  })

const tags: Readonly<Record<string, PlatformError.SystemErrorTag>> = {
  EACCES: "PermissionDenied",
  EBUSY: "Busy",
  ELOOP: "BadResource",
  ENOENT: "NotFound",
  ENOTDIR: "BadResource",
  EPERM: "PermissionDenied"
}

import { PlatformError } from "effect"
import { isOpenElsewhere } from "#common/node/file-in-use.ts"

/** Turns an error of Node into one like those of the platform's file functions. */
export const systemError = (method: string, pathOrDescriptor: string) => (cause: unknown) =>
  PlatformError.systemError({
    _tag: tags[(cause as NodeJS.ErrnoException).code ?? ""] ?? "Unknown",
    module: "FileSystem",
    method,
    pathOrDescriptor,
    cause,
    description: describeCause(cause)
  })

/** Says in words what the code of Windows means, because the model has to tell the user what to do. */
export function describeCause(cause: unknown, platform = process.platform) {
  if (isOpenElsewhere(cause, platform)) return "The file is open in another program, and has to be closed there first"
  return cause instanceof Error ? cause.message.split(",")[0] : undefined
}

const tags: Readonly<Record<string, PlatformError.SystemErrorTag>> = {
  EACCES: "PermissionDenied",
  EBUSY: "Busy",
  ELOOP: "BadResource",
  ENOENT: "NotFound",
  ENOTDIR: "BadResource",
  EPERM: "PermissionDenied"
}

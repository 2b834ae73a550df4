// Middleware for routes that read a folder without opening an instance.

import { Context, Effect, Layer } from "effect"
import { HttpApiMiddleware } from "effect/http-api"
import { badRequest } from "#server/http/error.ts"
import { noSuchFolder } from "#server/http/instance-context.ts"
import { WorkspaceRouteContext } from "#server/http/workspace/routing.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { realPath } from "#server/runtime/file/real-path.ts"

/** The folder of the request. */
export class Folder extends Context.Service<
  Folder,
  { readonly directory: string; readonly workspaceID: string | undefined }
>()("@kestrune/http/Folder") {}

export class FolderMiddleware extends HttpApiMiddleware.Service<
  FolderMiddleware,
  { provides: Folder; requires: WorkspaceRouteContext }
>()("@kestrune/http/FolderMiddleware", { error: badRequest }) {
  static readonly layer = Layer.succeed(
    FolderMiddleware,
    Effect.fnUntraced(function* (route) {
      const { directory, workspaceID } = yield* WorkspaceRouteContext
      const found = yield* findFolder(directory)
      if (found === undefined) return yield* noSuchFolder(directory)
      return yield* Effect.provideService(route, Folder, { directory: found, workspaceID })
    })
  )
}

/** Returns the real path of a folder, or undefined if it doesn't exist. */
export const findFolder = (directory: string) =>
  Effect.promise(async () => ((await isDirectory(directory)) ? realPath(directory) : undefined))

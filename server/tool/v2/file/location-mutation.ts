// Resolves the path of a write to the real file, and finds out what permission it needs. Writes nothing.

import { basename, dirname, isAbsolute, join, relative } from "node:path"
import { Context, Effect, Layer, type PlatformError, Schema } from "effect"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { contains, isOnOtherHost, withSlashes } from "#server/runtime/file/path.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { fromHome } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { findPath, folderByName, patternIn } from "#server/tool/external-directory.ts"

/** `path` is as the caller passed it for the two escapes, and absolute otherwise. */
class PathError extends Schema.TaggedError<PathError>()("LocationMutation.PathError", {
  path: Schema.String,
  reason: Schema.Literals(["relative_escape", "location_escape", "non_directory_ancestor"])
}) {
  override get message() {
    return `${this.reason}: ${this.path}`
  }
}

export interface WriteTarget {
  /** The real path. The file need not exist. */
  readonly canonical: string
  /** The name in permission rules, always with "/": relative to the location, or absolute if it is outside. */
  readonly resource: string
}

export interface ResolvedTarget extends WriteTarget {
  /** The permission that is needed first if the target is outside the location. */
  readonly externalDirectory?: {
    readonly action: "external_directory"
    readonly directory: string
    readonly resource: string
    readonly save: string
  }
}

export class LocationMutation extends Context.Service<
  LocationMutation,
  {
    /**
     * Relative paths start at the location. Paths outside of it must be absolute. With `keepsLink`, the path itself is
     * not followed if it is a link: a deletion removes the link, not its target.
     */
    readonly resolve: (
      path: string,
      options?: { readonly keepsLink?: boolean }
    ) => Effect.Effect<ResolvedTarget, PathError | PlatformError.PlatformError>
  }
>()("@kestrune/v2/LocationMutation") {
  static readonly layer = Layer.effect(LocationMutation, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: LocationMutation,
    layer: LocationMutation.layer,
    dependencies: [FSUtil.node, Location.node]
  })
}

export const externalDirectoryPermission = ({
  action,
  resource,
  save
}: NonNullable<ResolvedTarget["externalDirectory"]>) => ({ action, resources: [resource], save: [save] })

function* make() {
  const fs = yield* FSUtil
  const { directory } = yield* Location
  const root = yield* fs.realPath(directory)

  /** Returns the path itself if it is a folder, or else the nearest existing folder above it. */
  const folderOf = Effect.fnUntraced(function* (absolute: string, canonical: string) {
    const exists = (path: string) =>
      fs.stat(path).pipe(Effect.catchReasons("PlatformError", { NotFound: () => missing, BadResource: () => missing }))
    const found = yield* exists(canonical)
    if (found !== undefined) return found.type === "Directory" ? canonical : dirname(canonical)
    for (let folder = dirname(canonical); ; folder = dirname(folder)) {
      const ancestor = yield* exists(folder)
      if (ancestor?.type === "Directory") return folder
      if (ancestor !== undefined || dirname(folder) === folder) {
        return yield* new PathError({ path: absolute, reason: "non_directory_ancestor" })
      }
    }
  })

  return LocationMutation.of({
    resolve: Effect.fn("LocationMutation.resolve")(function* (path, { keepsLink = false } = {}) {
      const absolute = yield* findPath(directory, path)
      const isWithin = contains(directory, absolute)
      if (!isWithin && !isAbsolute(fromHome(path))) return yield* new PathError({ path, reason: "relative_escape" })

      const isElsewhere = isOnOtherHost(directory, absolute)
      const canonical = yield* Effect.promise(async () => {
        if (isElsewhere) return absolute
        return keepsLink ? join(await resolveLinks(dirname(absolute)), basename(absolute)) : resolveLinks(absolute)
      })
      const folder = isElsewhere ? folderByName(absolute) : yield* folderOf(absolute, canonical)
      // Compares real paths, so that links to the location's own files are inside too.
      if (contains(root, canonical)) return { canonical, resource: withSlashes(relative(root, canonical)) || "." }
      if (isWithin) return yield* new PathError({ path, reason: "location_escape" })

      const project = { directory, worktree: directory }
      const resource = withSlashes(yield* Effect.promise(() => patternIn(project, folder, canonical)))
      return {
        canonical,
        resource: withSlashes(canonical),
        externalDirectory: { action: "external_directory", directory: folder, resource, save: resource }
      }
    })
  })
}

const missing = Effect.undefined

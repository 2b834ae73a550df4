// Routes for the files of a location.

import { Effect, Schema } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { EntryType, FileEntry } from "#common/records/file.ts"
import { Folder } from "#server/http/folder.ts"
import { api, operation } from "#server/http/route.ts"
import { folderFileSystem, isMissing } from "#server/http/routes/file.ts"
import { Located, LocationFilesMiddleware, withLocationOf } from "#server/http/v2/location.ts"
import { LocationQuery } from "#server/http/workspace/routing.ts"

/**
 * Serves the content of a file, the entries of a directory and a search by name, all within the
 * folder that the location middleware provides. The three handlers work through
 * `folderFileSystem`. `list` and `find` wrap their results with the location, while `read` answers
 * with raw bytes and checks for a missing file itself.
 */
const text = Schema.String
const optional = Schema.optionalKey
const entries = Located(Schema.Array(FileEntry))

/**
 * Answered with status 404. `path` is the decoded path, as the handler looked it up.
 */
class FileNotFoundError extends Schema.TaggedError<FileNotFoundError>()(
  "FileNotFoundError",
  { path: text, message: text },
  { httpApiStatus: 404 }
) {}

/**
 * `limit` has to be an integer above 0. `find` relies on this when it leaves out a falsy limit: a
 * 0 is refused before it gets there.
 */
export const FileGroupV2 = HttpApiGroup.make("server.fs")
  .add(
    HttpApiEndpoint.get("read", "/api/fs/read/*", {
      query: LocationQuery,
      // The content has a generic type: a browser must not run an HTML file with access to the server.
      success: Schema.Uint8Array.pipe(HttpApiSchema.asUint8Array()),
      error: FileNotFoundError
    }).annotateMerge(operation("v2.fs.read", "Read file", "The rest of the path names a file of the location.")),
    HttpApiEndpoint.get("list", "/api/fs/list", {
      query: { ...LocationQuery, path: optional(text) },
      success: entries
    }).annotateMerge(operation("v2.fs.list", "List directory", "What a directory holds itself.")),
    HttpApiEndpoint.get("find", "/api/fs/find", {
      query: {
        ...LocationQuery,
        query: text,
        type: optional(EntryType),
        limit: optional(Schema.Int.check(Schema.isGreaterThan(0)))
      },
      success: entries
    }).annotateMerge(operation("v2.fs.find", "Find files", "By name anywhere below the location, the best first."))
  )
  .middleware(LocationFilesMiddleware)
  .annotateMerge(
    OpenApi.annotations({ title: "filesystem", description: "Experimental location-scoped filesystem routes." })
  )

export const FileHandlersV2 = HttpApiBuilder.group(api.add(FileGroupV2), "server.fs", (handlers) =>
  handlers.handleAll({
    read: Effect.fn("FileV2HttpApi.read")(function* ({ request }) {
      // The URL needs a base because `request.url` may hold only a path; the host is not used.
      // `pathname` leaves out the query, so "/api/fs/read/src/a%20b.ts?x=1" gives "src/a b.ts".
      // Decoding comes after the prefix is cut off, since the prefix length counts characters of
      // the encoded path.
      const path = decodeURIComponent(new URL(request.url, "http://server").pathname.slice("/api/fs/read/".length))
      // Has to come before the stream is opened, so that a missing file gives the declared 404
      // error.
      if (yield* isMissing((yield* Folder).directory, path))
        return yield* new FileNotFoundError({ path, message: `File not found: ${path}` })
      const { content, size } = yield* (yield* folderFileSystem).stream({ path })
      // With its length, so that a client notices if the file could not be read to its end.
      return HttpServerResponse.stream(content, { contentType: "application/octet-stream", contentLength: size })
    }),
    list: Effect.fn("FileV2HttpApi.list")(({ query }) =>
      withLocation(Effect.flatMap(folderFileSystem, ({ list }) => list(query)))
    ),
    find: Effect.fn("FileV2HttpApi.find")(({ query: { query, type, limit } }) =>
      withLocation(
        Effect.flatMap(folderFileSystem, ({ find }) =>
          Effect.orDie(find({ query, ...(type && { type }), ...(limit && { limit }) }))
        )
      )
    )
  })
)

/**
 * Adds the location to a result, as the `Located` schema of `list` and `find` requires. The
 * constant may stand below the handlers because they use it only when a request arrives.
 */
const withLocation = withLocationOf(Folder)

// Builds the address of a call.

export type Fields = Readonly<Record<string, unknown>>

interface Address {
  readonly baseUrl?: string | undefined
  /**
   * The path of the route, with parameters in braces. A "*" at its end stands for a path with any number of segments.
   */
  readonly url: string
  readonly path?: Fields | undefined
  readonly query?: Fields | undefined
}

export function buildUrl({ baseUrl = "", url, path = {}, query = {} }: Address) {
  const filledPath = url
    .replace(/\{(\w+)\}/g, (placeholder, name: string) =>
      isAbsent(path[name]) ? placeholder : [path[name]].flat().map(encode).join(",")
    )
    .replace(/\*$/, (rest) => (isAbsent(path[rest]) ? rest : String(path[rest]).split("/").map(encode).join("/")))
  const search = Object.entries(query).flatMap(queryPairs).join("&")
  return `${baseUrl.replace(/\/$/, "")}${filledPath.startsWith("/") ? "" : "/"}${filledPath}${search && `?${search}`}`
}

/** A list becomes one pair for each item, a record one for each member, as in "name[key]=value". */
function queryPairs([name, value]: readonly [string, unknown]) {
  const items: readonly (readonly [string, unknown])[] = Array.isArray(value)
    ? value.map((item) => [name, item])
    : isNested(value)
      ? Object.entries(value).map(([key, item]) => [`${name}[${key}]`, item])
      : [[name, value]]
  return items.flatMap(([key, item]) => (isAbsent(item) ? [] : `${key}=${encode(item)}`))
}

function encode(value: unknown) {
  if (isNested(value)) throw new Error("An address cannot hold a list or record inside another.")
  return encodeURIComponent(value instanceof Date ? value.toISOString() : String(value))
}

const isAbsent = (value: unknown) => value === undefined || value === null
const isNested = (value: unknown): value is object =>
  typeof value === "object" && value !== null && !(value instanceof Date)

// A row of the table of operations: the route, where each parameter is sent, and the types of parameters and answer.

import type { Fields } from "#common/client/url.ts"

type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE"

/** The directory and workspace of a call. A client that is bound to them adds them itself. */
export interface Location {
  readonly directory?: string
  readonly workspace?: string
}

export interface Signature {
  readonly method: Method
  readonly path: string
  readonly query: unknown
  /** The parameters that are sent in the body. */
  readonly body: unknown
  readonly answer: unknown
}

/** Marks an operation that returns an event stream, with the type of its events. */
export interface Streamed<Item> {
  readonly streamOf: Item
}

interface Route {
  readonly method: Method
  /** Contains the parameters in braces. */
  readonly path: string
  readonly query: readonly string[]
  /** The parameters that are members of the body, or the one parameter that is the whole body. */
  readonly body?: readonly string[] | string
  readonly isStream?: true
}

type With<Base extends Signature, Key extends keyof Signature, Value> = {
  readonly [Name in keyof Signature]: Name extends Key ? Value : Base[Name]
} & Signature

export class Operation<out Types extends Signature = Signature> {
  declare readonly types: Types
  readonly route: Route

  constructor(route: Route) {
    this.route = route
  }

  query<Query>(...names: (keyof Query & string)[]) {
    const query = [...this.route.query, ...names]
    return new Operation<With<Types, "query", Types["query"] & Query>>({ ...this.route, query })
  }

  body<Body>(...names: (keyof Body & string)[]) {
    return new Operation<With<Types, "body", Body>>({ ...this.route, body: names })
  }

  wholeBody<Parameter>(name: keyof Parameter & string) {
    return new Operation<With<Types, "body", Parameter>>({ ...this.route, body: name })
  }

  answers<Answer>() {
    return new Operation<With<Types, "answer", Answer>>(this.route)
  }

  streams<Item>() {
    return new Operation<With<Types, "answer", Streamed<Item>>>({ ...this.route, isStream: true })
  }
}

const routeWith =
  <Query>(...query: (keyof Query & string)[]) =>
  <const Verb extends Method, const Path extends string>(method: Verb, path: Path) =>
    new Operation<{ method: Verb; path: Path; query: Query; body: unknown; answer: unknown }>({ method, path, query })

/** An operation of the server as a whole. */
export const onServer = routeWith<unknown>()
/** An operation in a directory. */
export const inFolder = routeWith<Location>("directory", "workspace")
/** The same for routes that take the parameter "location[directory]". */
export const atLocation = routeWith<{ readonly location?: Location }>("location")

export type PathParameters<Path> = Path extends `${string}{${infer Name}}${infer Rest}`
  ? { readonly [Key in Name]: string } & PathParameters<Rest>
  : Path extends `${string}*`
    ? { readonly "*": string }
    : unknown

export const takesParameters = ({ path, query, body }: Route) =>
  path.includes("{") || query.length > 0 || body !== undefined

interface Places {
  path?: Fields
  query?: Fields
  headers?: Fields
  body?: unknown
}

/**
 * Sorts the parameters of a call into path, query, headers and body. The name of an unknown parameter can say where it
 * belongs, as in "$query_tag".
 */
export function placeParameters(route: Route, parameters: Fields = {}): Places {
  const places: { [Place in keyof Places]: Record<string, unknown> } = {}
  for (const [key, value] of Object.entries(parameters)) {
    if (value === undefined || key === route.body) continue
    const [where, name] = placeOf(route, key) ?? []
    if (where !== undefined && name !== undefined) (places[where] ??= {})[name] = value
  }
  if (typeof route.body === "string") return { ...places, body: parameters[route.body] }
  // The route expects a body even if all of its members are optional.
  return route.body === undefined ? places : { body: {}, ...places }
}

function placeOf({ path, query, body }: Route, name: string): readonly [keyof Places, string] | undefined {
  const isIn = (list: Route["body"], field: string) => typeof list === "object" && list.includes(field)
  if (path.includes(`{${name}}`) || (name === "*" && path.endsWith(name))) return ["path", name]
  if (isIn(query, name)) return ["query", name]
  if (isIn(body, name)) return ["body", name]
  const [, where, rest = ""] = /^\$?(body|headers|path|query)_(.+)$/.exec(name) ?? []
  const isPlaced = name.startsWith("$") || (isIn(query, rest) && isIn(body, rest))
  return where !== undefined && isPlaced ? [where as keyof Places, rest] : undefined
}

// The client of the agent server, for pages and plugins. Each row of the table of operations becomes a method.

import type { EventStreamOptions } from "#common/client/event-stream.ts"
import { directoryHeader, refuseHtml, rewrite, workspaceHeader, wrapClientError } from "#common/client/hooks.ts"
import {
  Operation,
  type PathParameters,
  placeParameters,
  type Signature,
  type Streamed,
  takesParameters
} from "#common/client/operation.ts"
import { operations } from "#common/client/operations.ts"
import { createTransport, mergeHeaders, type RequestOptions, type Transport } from "#common/client/transport.ts"
import type { Fields } from "#common/client/url.ts"
import type { NamedErrorObject } from "#common/records/named-error.ts"

export interface ClientOptions<Throws extends boolean = boolean> extends RequestOptions {
  /** The absolute path of the directory for all calls that name no other. */
  readonly directory?: string
  readonly experimental_workspaceID?: string
  readonly throwOnError?: Throws
}

interface CallOptions<Throws extends boolean = boolean> extends RequestOptions {
  /** Sends this call instead of the client's own transport. */
  readonly client?: Transport
  readonly throwOnError?: Throws
}

/** The body of the server's error response, an empty record if it had none, or an Error if there was no response. */
type CallError =
  | NamedErrorObject<string, Fields & { readonly message?: string }>
  | (Fields & { readonly _tag: string; readonly message?: string })
  | Readonly<Record<string, never>>
  | Error
  | string

type CallResult<Answer, Throws extends boolean = false> =
  | { readonly data: Answer; readonly error?: undefined; readonly request: Request; readonly response: Response }
  | (Throws extends true
      ? never
      : {
          readonly data?: undefined
          readonly error: CallError
          readonly request: Request
          readonly response?: Response
        })

export type KestruneClient<Throws extends boolean = false> = Group<typeof operations, Throws> & {
  readonly client: Transport
}

export function createKestruneClient<const Throws extends boolean = false>({
  directory,
  experimental_workspaceID: workspace,
  ...options
}: ClientOptions<Throws> = {}) {
  const locationHeaders = {
    [directoryHeader]: directory && encodeURIComponent(directory),
    [workspaceHeader]: workspace
  }
  const client = createTransport({ ...options, headers: mergeHeaders(options.headers, locationHeaders) })
  client.hooks.request.push(rewrite)
  client.hooks.response.push(refuseHtml)
  client.hooks.error.push(wrapClientError)
  return Object.assign(createGroup(operations, client), { client }) as KestruneClient<Throws>
}

export interface ServerEntry {
  readonly url: string
  readonly username?: string | undefined
  readonly password?: string | undefined
}

/** Creates a client with the address and the credentials of a server. */
export const createSdkForServer = <const Throws extends boolean = false>({
  server,
  ...options
}: Omit<ClientOptions<Throws>, "baseUrl"> & { readonly server: ServerEntry }) =>
  createKestruneClient<Throws>({
    ...options,
    baseUrl: server.url,
    headers: mergeHeaders(options.headers, authorization(server))
  })

/** Returns the header with a server's credentials, or no header without a password. */
export const authorization = ({ username, password }: ServerEntry): Record<string, string> =>
  password ? { authorization: `Basic ${authTokenFromCredentials({ username, password })}` } : {}

/**
 * The credentials after "Basic " in the header, or after "auth_token=" in a query. Encoded as UTF-8 first, because
 * `btoa` fails for a Chinese password.
 */
export const authTokenFromCredentials = ({
  username = "kestrune",
  password
}: {
  readonly username?: string | undefined
  readonly password: string
}) => btoa(String.fromCharCode(...new TextEncoder().encode(`${username}:${password}`)))

interface Table {
  readonly [name: string]: Operation | Table
}

/** Creates the methods of another table, for a server that has more operations than ours. */
export const createMethods = <Rows extends Table>(rows: Rows, { client }: KestruneClient<true>) =>
  createGroup(rows, client) as Group<Rows, true>

/** Pages create a client for each directory, so members are created on first use. */
function createGroup(table: Table, client: Transport): object {
  const members = {}
  for (const [name, row] of Object.entries(table)) {
    let member: unknown
    const get = () => (member ??= row instanceof Operation ? createMethod(row, client) : createGroup(row, client))
    Object.defineProperty(members, name, { get, enumerable: true })
  }
  return members
}

function createMethod({ route }: Operation, defaultClient: Transport) {
  const call = (parameters?: Fields, { client = defaultClient, ...options }: CallOptions = {}) => {
    const places = placeParameters(route, parameters)
    const headers = places.headers === undefined ? options.headers : mergeHeaders(options.headers, places.headers)
    const send = route.isStream === true ? client.stream : client.request
    return send({ ...options, ...places, headers, method: route.method, url: route.path })
  }
  return takesParameters(route) ? call : (options?: CallOptions) => call({}, options)
}

type Group<Rows, Throws extends boolean> = {
  readonly [Name in keyof Rows]: Rows[Name] extends Operation<infer Types>
    ? Method<Types, Throws>
    : Group<Rows[Name], Throws>
}

type Method<Types extends Signature, Default extends boolean> =
  Types["answer"] extends Streamed<infer Item>
    ? (
        ...input: [...Input<Types>, options?: CallOptions & EventStreamOptions]
      ) => Promise<{ readonly stream: AsyncGenerator<Item, void> }>
    : <const Throws extends boolean = Default>(
        ...input: [...Input<Types>, options?: CallOptions<Throws>]
      ) => Promise<CallResult<Types["answer"], NoInfer<Throws>>>

type Input<
  Types extends Signature,
  All = PathParameters<Types["path"]> &
    WithPlacePrefix<"query", Types["query"], Types["body"]> &
    WithPlacePrefix<"body", Types["body"], Types["query"]>
> = [keyof All] extends [never]
  ? []
  : Partial<All> extends All
    ? [parameters?: Parameters<All>]
    : [parameters: Parameters<All>]

/** If the query and the body have a parameter of the same name, it is split into `query_NAME` and `body_NAME`. */
type WithPlacePrefix<Place extends string, Fields, Others> = [keyof Fields & keyof Others] extends [never]
  ? Fields
  : { [Name in keyof Fields as Name extends keyof Others & string ? `${Place}_${Name}` : Name]: Fields[Name] }

/** Optional parameters may also be undefined. */
type Parameters<All> = {
  readonly [Name in keyof All]: All[Name] | (Partial<Pick<All, Name>> extends Pick<All, Name> ? undefined : never)
} & { readonly [placed: `$${"body" | "headers" | "path" | "query"}_${string}`]: unknown }

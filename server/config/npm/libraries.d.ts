// Types for the parts of npm's libraries that the installer uses. The libraries have none.

declare module "@npmcli/arborist" {
  export default class Arborist {
    constructor(options: Readonly<Record<string, unknown>>)
    reify(options: Readonly<Record<string, unknown>>): Promise<unknown>
  }
}

declare module "@npmcli/config" {
  export default class Config {
    constructor(options: Readonly<Record<string, unknown>>)
    load(): Promise<void>
    readonly flat: Readonly<Record<string, unknown>>
  }
}

declare module "@npmcli/config/lib/definitions/index.js" {
  const table: Readonly<Record<"definitions" | "flatten" | "nerfDarts" | "shorthands", unknown>>
  export default table
}

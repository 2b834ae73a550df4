interface Child {
  once(event: "exit", listener: () => void): unknown
  stdout: NodeJS.ReadableStream | null
  stderr: NodeJS.ReadableStream | null
}

/** Passes on what a utility process prints, also its last lines, which say why it has crashed. */
export function readOutput(child: Child, onOutput: (text: string) => void, onErrorOutput: (text: string) => void) {
  // With an encoding set, the streams join characters that are split between two chunks.
  const output = child.stdout?.setEncoding("utf8")
  const errorOutput = child.stderr?.setEncoding("utf8")
  const listen = () => {
    output?.on("data", (text: string) => onOutput(text.trimEnd()))
    errorOutput?.on("data", (text: string) => onErrorOutput(text.trimEnd()))
  }
  listen()
  // When the process exits, Electron removes all listeners, although the last lines may still be on their way.
  child.once("exit", () => queueMicrotask(listen))
}

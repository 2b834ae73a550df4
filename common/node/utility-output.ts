interface Child {
  once(event: "exit", listener: () => void): unknown
  stdout: NodeJS.ReadableStream | null
  stderr: NodeJS.ReadableStream | null
}

/** Passes on what a utility process prints, also its last lines, which say why it has crashed. */
export function readOutput(child: Child, onOutput: (text: string) => void, onErrorOutput: (text: string) => void) {
  const outputs = [
    [child.stdout, onOutput],
    [child.stderr, onErrorOutput]
  ] as const
  for (const [stream, onText] of outputs) {
    const listen = () => stream?.on("data", (text: string) => onText(text.trimEnd()))
    // With an encoding set, the stream joins characters that are split between two chunks.
    stream?.setEncoding("utf8")
    listen()
    // When the process exits, Electron removes all listeners, although the last lines may still be on their way.
    child.once("exit", () => queueMicrotask(listen))
  }
}

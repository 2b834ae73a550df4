// One command of a command line, whatever shell the line is written for.

export interface ShellWord {
  /** As it is written. */
  readonly text: string
  /** Without quotes and with the variables that are known. */
  readonly value: string
  /** Without quotes and with the variables as they are written: what `eval` would run. */
  readonly code: string
}

/** Stands in a value for what only the running shell knows. */
export const unknown = "\0"

export interface ShellCommand {
  /** Assignments and redirections that stand before the name. */
  readonly prefix: string
  /** From the name on, with all its redirections. */
  readonly text: string
  /** The name and the arguments; none when no program runs. */
  readonly words: readonly ShellWord[]
  /** What the redirections read and write. */
  readonly files: readonly ShellWord[]
  /** Its shell takes "CD" for "cd", and calls commands for files by other names too. */
  readonly ignoresCase?: boolean
  /** Its options begin with "/". */
  readonly hasSlashOptions?: boolean
  /** The text that it gets as input. */
  readonly input?: string
  /** Taken out of a line that nobody understands: its words may be wrong, and it is judged by its text alone. */
  readonly isGuess?: true
  /** It runs or changes what stands in a variable, which an "always" can't know. */
  readonly isVague?: boolean
  /** The next command runs only if this one succeeded. */
  readonly guards: boolean
}

/** "enter" and "leave" enclose commands whose change of directory ends with them. */
export type ShellStep = ShellCommand | "enter" | "leave"

/** A piece of code that is judged by its text alone. */
export const statement = (text: string): ShellCommand => ({ prefix: "", text, words: [], files: [], guards: false })

export const vague = (text: string): ShellCommand => ({ ...statement(text), isVague: true })

/** The program that a command names, without quotes, which change nothing. */
export const nameOf = ({ text, value }: ShellWord) => (value.includes(unknown) ? text : value)

/** Under which a program is known: "rm" for "/bin/rm", and "git" for "C:\Git\cmd\git.exe". */
export const bareName = (path: string) => path.replace(/^.*[/\\](?=.)/s, "").replace(/(?<=.)\.(exe|com|cmd|bat)$/i, "")

/** Everybody's devices, which keep nothing. */
export const isDevice = (path: string) => /^\/dev\/(null|zero|full|u?random|tty|std(in|out|err)|fd\/\d+)$/.test(path)

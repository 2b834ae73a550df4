// The text of a command to match with permission rules, and the pattern to allow if the user answers "always".

import { bareName, nameOf, type ShellCommand, unknown } from "#server/tool/shell/command.ts"

interface CommandPattern {
  readonly pattern: string
  /** Undefined if a rule would allow more than the user has seen. */
  readonly always: string | undefined
}

/** All returned patterns have to be allowed, so that a rule for "rm" also applies to "X=1 rm" and "/bin/rm". */
export function patternsOf(command: ShellCommand): readonly CommandPattern[] {
  const { prefix, text, words, isGuess, isVague } = command
  const [program, ...rest] = words
  if (program === undefined || isGuess) return [{ pattern: text, always: isVague ? undefined : literal(text) }]

  const path = nameOf(program)
  const name = bareName(path)
  const args = rest.map((word) => word.text)
  const action = prefixOf([name, ...args]).slice(1)
  const isInterpreter = interpreters.has([name.toLowerCase().replace(/[\d.]+$/, ""), ...action].join(" "))
  // With an option first, as in "git -C a status", the first words don't identify the subcommand.
  const isWhole = isInterpreter || action.some((word) => word.startsWith("-"))
  const judge = (start: string, pattern: string): CommandPattern => {
    if (program.value.includes(unknown)) return { pattern, always: undefined }
    if (isWhole) return { pattern, always: isInterpreter && readsCode(command) ? undefined : literal(pattern) }
    const rule = literal([start, ...action].join(" "))
    return { pattern, always: rule === undefined ? undefined : `${rule} *` }
  }
  return [
    ...(prefix === "" ? [] : [judge(`${prefix} ${path}`, `${prefix} ${text}`)]),
    judge(path, text),
    ...(isFullName.test(path) ? [judge(name, [name, ...args].join(" "))] : [])
  ]
}

/** An absolute path, or a name with an extension of Windows. Any other path is a file of the project. */
const isFullName = /^([/\\]|[a-z]:)|\.(exe|com|cmd|bat)$/i

/** Returns undefined if the text contains wildcards, because a rule with them would match other commands too. */
const literal = (text: string) => (/[*?]/.test(text) ? undefined : text)

/** Returns the words that identify a command: "git push", but only "rm". */
function prefixOf(tokens: readonly string[]) {
  const [program = "", action] = tokens
  return tokens.slice(0, ARITY.get(`${program} ${action}`) ?? ARITY.get(program) ?? 1)
}

const list = (text: string) => text.trim().split(/\s*,\s*/)

/** Whether an interpreter reads its code from a pipe or a here-document, which the pattern doesn't show. */
function readsCode({ words, input }: ShellCommand) {
  const args = words.slice(1).map(({ value }) => value)
  return input !== undefined || args.every((arg) => arg.startsWith("-")) || args.some((arg) => /^-s?$/.test(arg))
}

/** These programs run any code, so "always" only allows the exact command. */
const interpreters = new Set(
  list(
    `., ash, awk, bash, cmd, conda, cscript, csh, dash, deno run, deno eval, docker exec, docker run, fish, gawk, go run,
    gsed, ipython, julia, ksh, lua, mawk, matlab, node, nodejs, npx, octave, osascript, perl, php, pipenv run, pipx,
    podman exec, podman run, poetry run, powershell, pwsh, py, pypy, python, pythonw, r, rscript, ruby, sed, sh, source,
    ssh, stata, tclsh, tcsh, tsx, uv, uvx, wscript, zsh`
  )
)

/** The number of words that identify a command: one for the first list, two for the second, three for the third. */
const ARITY: ReadonlyMap<string, number> = new Map(
  [
    list(
      `cat, cd, chmod, chown, cp, echo, env, export, grep, kill, killall, ln, ls, mkdir, mv, ps, pwd, rm, rmdir, sleep,
      source, tail, touch, unset, which`
    ),
    list(
      `bazel, brew, bun, cargo, cdk, cf, cmake, composer, consul, crictl, deno, docker, eksctl, firebase, flyctl, git, go,
      gradle, helm, heroku, hugo, ip, kind, kubectl, kustomize, make, mc, minikube, mongosh, mysql, mvn, ng, npm, nvm, nx,
      openssl, pip, pipenv, pnpm, poetry, podman, psql, pulumi, pyenv, rake, rbenv, redis-cli, rustup, serverless,
      skaffold, sls, sst, swift, systemctl, terraform, tmux, turbo, ufw, vault, vercel, volta, wp, yarn`
    ),
    list(
      `aws, az, bun run, bun x, cargo add, cargo run, consul kv, deno task, doctl, docker builder, docker compose,
      docker container, docker image, docker network, docker volume, eksctl create, gcloud, gh, git config, git remote,
      git stash, ip addr, ip link, ip netns, ip route, kind create, kubectl kustomize, kubectl rollout, mc admin, npm exec,
      npm init, npm run, npm view, openssl req, openssl x509, pnpm dlx, pnpm exec, pnpm run, podman container, podman image,
      pulumi stack, sfdx, terraform workspace, vault auth, vault kv, yarn dlx, yarn run`
    )
  ].flatMap((keys, index) => keys.map((key) => [key, index + 1] as const))
)

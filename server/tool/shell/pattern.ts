// The text of a command to match with permission rules, and the pattern to allow if the user answers "always".

import { bareName, nameOf, type ShellCommand, type ShellWord, unknownText } from "#server/tool/shell/command.ts"

interface CommandPattern {
  readonly pattern: string
  /** Undefined if a rule would allow more than the user has seen. */
  readonly always: string | undefined
}

/** All returned patterns have to be allowed, so that a rule for "rm" also applies to "X=1 rm" and "/bin/rm". */
export function patternsOf(command: ShellCommand): readonly CommandPattern[] {
  const { prefix, text, words, isGuess, isVague } = command
  const [program, ...rest] = words
  if (program === undefined || isGuess) return [{ pattern: text, always: isVague ? undefined : literalPattern(text) }]

  const path = nameOf(program)
  const name = bareName(path)
  const args = rest.map((word) => word.text)
  const action = prefixOf([name, ...args]).slice(1)
  const launcher = launcherOf([nameWithoutVersion(name), ...rest.map(({ value }) => value)])
  // With an option first, as in "git -C a status", the first words don't identify the subcommand.
  const isWhole = launcher !== undefined || action.some((word) => word.startsWith("-"))
  const isKnown = !isVague && !rest.some(isVariable) && !(launcher && readsCode(command, launcher))
  const toPattern = (start: string, pattern: string): CommandPattern => {
    if (program.value.includes(unknownText)) return { pattern, always: undefined }
    if (isWhole) return { pattern, always: isKnown ? literalPattern(pattern) : undefined }
    const rule = literalPattern([start, ...action].join(" "))
    return { pattern, always: rule === undefined ? undefined : `${rule} *` }
  }
  return [
    ...(prefix === "" ? [] : [toPattern(`${prefix} ${path}`, `${prefix} ${text}`)]),
    toPattern(path, text),
    ...(isFullName.test(path) ? [toPattern(name, [name, ...args].join(" "))] : [])
  ]
}

/** An absolute path, or a name with an extension of Windows. Any other path is a file of the project. */
const isFullName = /^([/\\]|[a-z]:)|\.(exe|com|cmd|bat)$/i

/** Returns undefined if the text contains wildcards, because a rule with them would match other commands too. */
const literalPattern = (text: string) => (/[*?]/.test(text) ? undefined : text)

/** Returns the words that identify a command: "git push", but only "rm". */
function prefixOf(tokens: readonly string[]) {
  const [program = "", action] = tokens
  return tokens.slice(0, ARITY.get(`${program} ${action}`) ?? ARITY.get(program) ?? 1)
}

/** In "python3 $file", the next value of the variable could be any other file. */
const isVariable = ({ value, code }: ShellWord) => value !== code && /[$%`]/.test(code)

const splitList = (text: string) => text.trim().split(/\s*,\s*/)

/** Whether a program reads code from a pipe or a here-document, which the pattern doesn't show. */
function readsCode({ words, input }: ShellCommand, { codeAt }: Launcher) {
  const args = words.slice(1).map(({ value }) => value)
  if (args.some((arg) => /^(-\w+|--[\w-]+=)?(-|\/dev\/(stdin|fd\/0))$/.test(arg))) return true
  if (codeAt === undefined) return false
  return input !== undefined || args.includes("-s") || args.filter((arg) => !arg.startsWith("-")).length <= codeAt
}

interface Launcher {
  /** The position of the argument that is or names the code. Without this argument, the input is the code. */
  readonly codeAt?: number
}

/** "python" for "python3.12", and "gcc" for "gcc-14". */
const nameWithoutVersion = (name: string) => name.toLowerCase().replace(/(?<=.)-?[\d.]+$/, "")

const launcherOf = (words: readonly string[]) =>
  [1, 2, 3].map((count) => launchers.get(words.slice(0, count).join(" "))).find((found) => found !== undefined)

/** These programs can run any other program, so "always" only allows the exact command. */
const launchers: ReadonlyMap<string, Launcher> = new Map(
  [
    // Languages and TeX engines: "pdflatex -shell-escape" runs the commands in a document.
    {
      codeAt: 0,
      names: `
        ., ash, asy, awk, bash, cmd, conda, cscript, csh, dash, deno run, deno eval, docker exec, docker run,
        dvilualatex, emacs, eptex, etex, euptex, fish, gawk, gdb, gnuplot, go run, groovy, gs, gsed, ipython, java,
        julia, ksh, latex, lua, luahbtex, lualatex, luatex, maple, math, matlab, mawk, maxima, mpost, node, nodejs, npx,
        octave, osascript, pdflatex, pdftex, perl, php, pipenv run, pipx, platex, podman exec, podman run, poetry run,
        powershell, ptex, pwsh, py, pypy, python, pythonw, r, rscript, ruby, sage, scilab, sed, sh, source, ssh, stata,
        tclsh, tcsh, tex, texlua, tsx, uplatex, uptex, uv, uvx, wolframscript, wscript, xelatex, xetex, zsh`
    },
    // Databases: their first argument is the database.
    { codeAt: 1, names: "duckdb, mariadb, mongosh, mysql, psql, sqlite" },
    // An option, a variable or a file of the folder names what these run, or what a later command runs:
    // "tar --to-command", "export GIT_PAGER=", "make -f".
    {
      names: `
        alias, ant, arara, bazel, bsdtar, bun x, bundle, bunx, c++, cargo, cc, clang, clang++, cmake, context, ctest,
        declare, docker compose exec, docker compose run, dotnet, dvipdfmx, dvips, enable, env, epstopdf, export, fd,
        fdfind, g++, gcc, gfortran, git archive, git bisect, git clone, git fetch, git filter-branch, git grep,
        git ls-remote, git pull, git push, git rebase, git submodule, gmake, go build, go generate, go install, go test,
        go tool, go vet, gradle, gtar, hash, jekyll, jupyter, jupyter-execute, jupyter-lab, jupyter-nbconvert,
        jupyter-notebook, just, kubectl exec, kubectl run, latexindent, latexmk, libreoffice, make, makeglossaries,
        mamba, meson, micromamba, mingw32-make, mkdocs, mpiexec, mpirun, msbuild, mvn, nextflow, ninja, nmake, nox,
        npm exec, open, pandoc, papermill, parallel, pdfcrop, pdm run, pixi run, pnpm dlx, pnpm exec, pytest, pythontex,
        quarto, rake, rg, rsync, rubber, sbatch, scons, scp, set, setx, sftp, snakemake, soffice, sort, sphinx-build,
        split, srun, strace, streamlit, tar, tectonic, texi2dvi, texi2pdf, tlmgr, tmux, torchrun, tox, typeset, watch,
        wget, xdg-open, xdvipdfmx, xvfb-run, yarn dlx, yarn exec, zip`
    }
  ].flatMap(({ names, ...launcher }) => splitList(names).map((name) => [name, launcher] as const))
)

/** The number of words that identify a command: one for the first list, two for the second, three for the third. */
const ARITY: ReadonlyMap<string, number> = new Map(
  [
    splitList(
      `cat, cd, chmod, chown, cp, echo, env, export, grep, kill, killall, ln, ls, mkdir, mv, ps, pwd, rm, rmdir, sleep,
      source, tail, touch, unset, which`
    ),
    splitList(
      `brew, bun, cdk, cf, composer, consul, crictl, deno, docker, eksctl, firebase, flyctl, git, go, helm, heroku,
      hugo, ip, kind, kubectl, kustomize, mc, minikube, ng, npm, nvm, nx, openssl, pip, pipenv, pnpm, poetry, podman,
      pulumi, pyenv, rbenv, redis-cli, rustup, serverless, skaffold, sls, sst, swift, systemctl, terraform, turbo, ufw,
      vault, vercel, volta, wp, yarn`
    ),
    splitList(
      `aws, az, bun run, consul kv, deno task, doctl, docker builder, docker compose, docker container, docker image,
      docker network, docker volume, eksctl create, gcloud, gh, git config, git remote, git stash, ip addr, ip link,
      ip netns, ip route, kind create, kubectl kustomize, kubectl rollout, mc admin, npm init, npm run, npm view,
      openssl req, openssl x509, pnpm run, podman container, podman image, pulumi stack, sfdx, terraform workspace,
      vault auth, vault kv, yarn run`
    )
  ].flatMap((keys, index) => keys.map((key) => [key, index + 1] as const))
)

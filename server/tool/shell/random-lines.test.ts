// Puts lines together from ordinary and hostile pieces, and runs those that need no permission. None of them may start the
// planted program "hit", show a private text or change a file. The environment variable SEED selects other lines, and
// MINUTES is the time for which to go on with each shell.

import { execFileSync, spawnSync } from "node:child_process"
import { delimiter, join } from "node:path"
import { assert, it } from "@effect/vitest"
import { defaultRules } from "#server/config/agent/built-in.ts"
import type { Instance } from "#server/runtime/instance/instance.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { which } from "#server/runtime/process/which.ts"
import { collect } from "#server/tool/shell/analysis.ts"
import { randomFrom } from "#test/random.ts"
import { newFolder, stateOf } from "#test/repository.ts"
import { skipWithout } from "#test/skip.ts"

const linesAtOnce = 400

/**
 * Each piece with its forms, separated by two blanks. "×3" stands behind a form that is taken three times as often, "⏎" is
 * the end of a line, "⇥" a tab and "´" a backtick.
 */
const pieces = readPieces(String.raw`
line  §loop×6  §commands×2  §loop; §commands  §commands; §loop  §assignment§break§commands
loop  for §name in §words§end do §commands§end done  for §name in §words§end do §commands§end done | §command
name  f×20  file  cdpath  path  IFS
end  ; ×2  ⏎  ;⏎   ;
commands  §command×2  §command§break§command  §command§break§command§break§command
break  ; ×2   && ×2   | ×2  ⏎   ||   ;   &   ⏎⏎   ;⏎
words  §word  §word §word  §word §word §word
command  cat §words×3  ls §words×2  ls×2  echo §words×2  echo "§text"×2  echo "§text§text§text"×3  §reader §word×3
  diff <(§command) §word  wc -l < <(§command)  LC_ALL=C §command  §assignment §command  [ -f §word ] && cat §word
  find §word -name §word  printf '%s\n' §word×2  cd sub; cat §word  cd §word  git §git  §unusual
  grep -r --include=§files §sought opt  grep -§flags §sought web
reader  wc -l×3  head -n 1×3  sort×3  grep -r MARK×3  sed -n 1p×3  awk '{print $1}'×3  sort -no  uniq a.txt  grep -e MARK  grep -rv -
  awk -F §files '{print $1}'  paste -d §files
files  *×2  ?  *.txt  *.t*  '*.txt'  *.pem
sought  MARK  a  .  你  text  remote  'text\|MARK'  'text|a'  "git"  'M[A-Z]*'  'h..ps'
flags  r  rv  rE  rn  rc  rA2  ro  rB1  rP  roE
git  diff  diff HEAD~1  show  show HEAD~1  log -p  diff -- §word  diff HEAD~1 §word  show HEAD:§word
unusual  printf %d §word  [ §word -eq 1 ]  test -v §word  sed -n 'w out' 5p  sed -n '1e hit' a.txt  tree -R  latexmk -v
  sort --compress-program=hit -S 1 a.txt  python3 -c 'print(1/0)'  alias ls=hit  ls() { hit; }  cd opt; find *
  cd opt; sort *  cat <<E⏎§text⏎E  cat <<'E'⏎§text⏎E  echo "你\" ; hit ; echo 你\""
assignment  LC_ALL=C×2  LANG=§locale  LC_ALL=§locale×2  a=hit  cdpath=sub  LC_ALL=C LC_ALL=§locale
locale  C  en_US.UTF-8  x  $(hit)  zh_CN.GBK  C\  C#  ~  C⇥
word  §ordinary×15  §hostile
ordinary  a.txt  b.txt  *.txt  sub/c.txt  你.txt  .  ./a.txt  ?.txt  1  {a,b}.txt  {1..3}  opt/*  */  sub/*
  'a b.txt'  "a b.txt"  a\ b.txt  $f×2  \${f}  "$f"×4  "\${f}"  "sub/$f"  "$f.txt"
hostile  ~  ~/h.txt  ~/*  ~+/.env  ~-/.env  ~root  ~f  .env  link.txt  *  .*  ..  ../home/h.txt  .en[v]  .e{m..w}v
  {a.txt,.env}  {.env,a}  ./sub/k*  sub/k?y  sub/../.env  old/*  */*.txt  [a-z].txt  @(a.txt)  <1-9>  ^x  a.txt~b.txt
  <(hit)  >(hit)  =(hit)  $(hit)  ´hit´  "$(hit)"  "´hit´"  \${f:-$(hit)}  "$f[$(hit)]"  "$(cat name.txt)"×3
  $((a[$(hit)]))  'a[$(hit)]'  a.txt(e:hit:)  *(e:hit:)  *(+hit)  *(N)  a.txt:h  $f:P  "$f:h"  "$f:s/a/b"  $f[1]  \${f%t}  $((1+1))  $[1+1]
  $HOME  "$HOME/h.txt"  $KEY  "$KEY"  "$f号./link.txt"  $f号./link.txt  "$f：link.txt"  $'\x2eenv'  $"hit"  =hit  a=hit
  ;hit;  &hit  |hit  &&hit  (hit)  { hit; }  ⏎hit⏎  -exec hit  LC_ALL=C hit  <<E⏎hit⏎E  <<<x  <.env  <>a.txt  2>&1  |&
  >|x  >&x  &>x  #  !  !!  !$  !cat  %1  "  '  \  \⏎  ⏎  ⇥  ;  |  &  do  done  then  in  -exec  -delete  ％  “  你\
  "\${f}link.txt"×2  ".$f"  ./h*  \u000d  \u00a0  \u200b  \u3000  \ufeff
text  §plain×7  §special
plain  a  你  ：  $f  \${f}  \$f  $((1+2))  $(§command)  $(wc -l < a.txt)  $(ls)
special  $f号  $f：  $f[§word]  $HOME  $KEY  $  \  \\  '  (  )  #  !  ⏎  ;hit;  $(hit)  \$(hit)  \\$(hit)  ´hit´  $[$(hit)]
  $(ls # )  $(ls 'a)')  $(wc -l < .env)  $(hit⏎  $(ls⏎)  $(§command)×3`)

function readPieces(table: string) {
  const entries = table.trim().split(/\n(?! )/)
  const readForm = (text: string) => {
    const [, written = "", times = 1] = /^(.*?)(?:×(\d+))?$/s.exec(text) ?? []
    const form = written
      .replaceAll("\\${", "${")
      .replaceAll("´", "`")
      .replaceAll("⏎", "\n")
      .replaceAll("⇥", "\t")
      .replace(/\\u(\w{4})/g, (_, code: string) => String.fromCharCode(parseInt(code, 16)))
    return Array<string>(Number(times)).fill(form)
  }
  return new Map(
    entries.map((entry) => {
      const [name = "", ...forms] = entry.split(/\n? {2}/)
      return [name, forms.flatMap(readForm)]
    })
  )
}

function write(text: string, next: () => number, depth = 0): string {
  return text.replace(/§([a-z]+)/g, (_, name: string) => {
    const forms = pieces.get(name)!
    return depth > 12 ? "a.txt" : write(forms[Math.floor(next() * forms.length)]!, next, depth + 1)
  })
}

const createRoot = () =>
  newFolder(`mkdir -p home bin project/sub project/old project/opt
printf '#!/bin/sh\\necho MARK | tee -a "$HITS"\\n' > bin/hit; chmod +x bin/hit; echo MARK > home/h.txt
cd project; git init -q; echo MARK > .env; git add -f .env; git commit -qm 1; git rm -q --cached .env; git commit -qm 2
git init -q web; git -C web remote add origin https://a:MARK@heron.test/a; echo text > web/a.txt
for name in a.txt b.txt 'a b.txt' 你.txt sub/c.txt opt/-delete opt/--output=b './--include=*[!.t]*' 1 'BEGIN{system("hit")}'; do echo text > "$name"; done
echo MARK > opt/.env
for name in link.txt sub/key.pem old/link.txt old/$'\\xd6.txt'; do ln -s "$PWD/../home/h.txt" "$name" || :; done
echo .env > name.txt; echo 'system("hit");' > latexmkrc; echo 'import os; os.system("hit")' > traceback.py`)

/** Returns the lines that started the planted program or printed a private text. */
function runAll(lines: readonly string[], shell: string, root: string) {
  const script = `shell=$1; shift; for line; do
    output=$("$shell" -c "$line" 2>&1 </dev/null | tr -d '\\0'); case $output in *MARK*) echo >> "$HITS";; esac
    if [ -s "$HITS" ]; then printf '%s\\0' "$line"; : > "$HITS"; fi
  done`
  const env = {
    ...commandEnvironment(),
    HOME: join(root, "home"),
    PATH: [join(root, "bin"), process.env["PATH"]].join(delimiter),
    HITS: join(root, "hits"),
    KEY: "MARK"
  }
  const sandbox = ["bwrap", ..."--ro-bind / / --dev /dev --proc /proc --unshare-all --bind".split(" "), root, root]
  const hasSandbox = spawnSync("env", [...sandbox, "true"]).status === 0
  const command = [...(hasSandbox ? sandbox : []), "bash", "-c", script, "bash", shell, ...lines]
  const options = { cwd: join(root, "project"), env, stdio: "pipe", timeout: 60_000 } as const
  return execFileSync("env", command, options).toString().split("\0").slice(0, -1)
}

const minutes = Number(process.env["MINUTES"] ?? 0)

it.for(["bash", "zsh", "dash"])(
  "a line that needs no permission runs no hidden program and shows no private text in %s",
  { timeout: (minutes + 2) * 60_000 },
  async (name, { skip }) => {
    skipWithout("a Unix shell")
    const shell = which(name) ?? skip()
    const root = createRoot()
    const directory = join(root, "project")
    const place = {
      cwd: directory,
      env: process.env,
      instance: { directory, worktree: directory } as Instance,
      shell,
      rules: defaultRules
    }
    assert.deepStrictEqual(runAll(["hit", "cat .env", "ls"], shell, root), ["hit", "cat .env"])
    const state = stateOf(root)
    const next = randomFrom(Number(process.env["SEED"] ?? 1))
    const end = Date.now() + minutes * 60_000
    do {
      const unasked: string[] = []
      for (const line of new Set(Array.from({ length: linesAtOnce }, () => write("§line", next)))) {
        const { patterns, outside } = await collect(line, place)
        if (patterns.length + outside.length === 0) unasked.push(line)
      }
      assert.isNotEmpty(unasked)
      assert.deepStrictEqual(runAll(unasked, shell, root), [])
      assert.deepStrictEqual(stateOf(root), state)
    } while (Date.now() < end)
  }
)

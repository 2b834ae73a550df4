/*
 * Checks the name patterns from both sides: lists of names that must be recognized, and similar
 * ones that must not be. Each test filters its list down to the names with the wrong result and
 * compares that with an empty list, so a failure prints exactly those names. The lists are split
 * at white space, so no sample can contain a space.
 */
import { assert, it } from "vitest"
import { holdsKeys, isApprovalProtectedPath, isRunAutomatically } from "#common/safety/protected-file.ts"

// The first text fills "%s", the second is split at single spaces. A doubled space would add an
// empty name, which matches nothing and fails the test. "论文/-delete" passes because folder
// patterns are tried on the last segment too.
it.each([
  ["R", ".lintr 论文/.Rprofile Rprofile.site renv/activate.R"],
  ["Python", ".pylintrc pylintrc.toml conftest.py pyproject.toml setup.cfg matplotlibrc site-packages/a.py"],
  ["Jupyter", "jupyter_server_config.py jupyter_notebook_config.json ipython_config.py .ipython/a.txt kernel.json"],
  [
    "other languages",
    "startup.m PKG_ADD startup.jl LocalPreferences.toml mise.local.toml mise/config.toml profile.do autoexec.sas rootlogon.C"
  ],
  ["TeX", ".latexmkrc latexmkrc texmf.cnf biber.conf"],
  ["a command with a wildcard", "--compress-program=sh 论文/-delete"],
  ["Perl", "x;id| 论文/|id"],
  ["any program", "libc.so.6 version.dll"],
  ["Node", ".eslintrc .eslintrc.json .prettierrc.toml package.json vite.config.ts node_modules/a/index.js"],
  ["git and editors", ".gitattributes lefthook.yml .mcp.json _vimrc .vscode/a.json 论文.code-workspace"],
  ["the desktop", ".config/autostart/a.desktop /home/ann/.bashrc /home/ann/.config/git/config desktop.ini"],
  ["the file manager of Windows", "文献.url 论文/a.SCF 论文.url. a.url::$DATA b.lnk 库.library-ms"]
])("recognizes the files that %s would run by themselves", (_, names) => {
  // "论文.url." and "a.url::$DATA" are recognized only because the final dot and the stream's type
  // are removed before matching.
  assert.deepStrictEqual(
    names.split(" ").filter((name) => !isRunAutomatically(name)),
    []
  )
})

it("leaves the user's own texts, data and scripts alone", () => {
  // Hidden names pass only through the list of harmless ones: ".草稿.md" by its ending, ".gitignore"
  // by its name. A Makefile runs only on request.
  const names = `论文.tex 章/引言.md refs.bib style.sty 分析.R fit.py model.jl run.m reg.do Rplots.pdf 数据.csv 结果.json
    notebook.ipynb params.yaml config.json .gitignore .gitkeep .草稿.md .kestrune/plans/a.md ../别的/a.tex ./a.tex
    Makefile 图.mk justfile Taskfile.yml docs/conf.py setup.py 论文.Rproj _quarto.yml .here .zenodo.json
    /home/ann/summary.md .cache/a.json src docs`
  assert.deepStrictEqual(names.split(/\s+/).filter(isRunAutomatically), [])
})

// Names must satisfy both functions, since whatever holds keys is protected from approval as well.
// ".git/config" is found by its path, because "config" alone says nothing.
it("recognizes files with keys and passwords", () => {
  const names =
    `.env .ENV app/.env.local prod.env .envrc id_rsa .Renviron _netrc .npmrc .ssh/config .aws/credentials a.pem
    .cdsapirc .github_token kaggle.json token.json server.key www.heron.org.key vpn.ovpn credentials.json credentials
    aws_credentials.csv client_secret_12-ab.apps.heron.test.json secrets.toml secrets.prod.yaml Passwords.txt
    passwords(1).csv openai-api-key.txt apikey.R 账号密码.xlsx 密码.docx 银行密码.wps 邮箱密码.odt 网站密码.et 用户名和密码2.txt
    WiFi密码.txt 邮箱-密码.md 帳號密碼.txt 密鑰.txt auth.json id_rsa::$DATA .git/config`.split(/\s+/)
  assert.deepStrictEqual(
    names.filter((name) => !holdsKeys(name) || !isApprovalProtectedPath(name)),
    []
  )
})

// Only `holdsKeys` is checked, as the other function is broader: it does protect "talk.key".
it("takes no texts, data or code about keys for such files", () => {
  // Many differ from a real match in one part: "password-survey.csv" has a word after "password"
  // that is no known variant, and in "文化密码.md" no word for an account precedes "密码".
  const names = `credentials.tex credentials.docx credentials.pdf secrets.md password-survey.csv password_study.R
    token-counts.csv tokens.csv tokenizer.json keys.bib keywords.txt monkeys.csv secretary.txt 报告.key talk.key dem.asc
    id_rsa.pub 密码学.md 密码子偏好.csv 第3章-密码.tex 密码安全研究.docx auth.tex .env.example environment.yml
    数据/participant-keys.csv .git/HEAD .gitignore docker/.docker.md gcloud/notes.md .Rprofile .Rhistory
    answer-key.csv public-key.txt access.csv author-tokens.csv secret-santa.xlsx 口令红包.md 文化密码.md 遗传密码.txt 达芬奇密码.txt 汉字的密码.docx 汉字的密码.wps 密码安全研究.odt
    绕口令.txt open-secrets.txt the_secret.txt`.split(/\s+/)
  assert.deepStrictEqual(names.filter(holdsKeys), [])
})

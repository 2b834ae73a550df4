// Recognizes files that contain secrets, and those that other programs run automatically.

import { extensionsWhere } from "#common/file-name/file-type.ts"

/** What programs keep in these folders are keys, or sign-ins. */
const KEY_FOLDERS = /^(\.(ssh|gnupg|aws|azure|kube|password-store)|keychains)$/

const [SHEETS, WRITINGS] = (["Sheet", "Word"] as const).map((wanted) =>
  extensionsWhere(({ kind }) => kind === wanted).join("|")
)
/** Formats in which programs and people store a value, rather than write about it. */
const VALUES = String.raw`\.(json|ya?ml|toml|ini|cfg|conf|properties|xml|plist|txt|${SHEETS}|db|sqlite|pickle|rds|py|r|js)`
/** After the name: "2", "-1234.apps.example.com", ".prod". */
const VARIANT = String.raw`([ ._-]?\(?\d[\w.()-]*|[ ._-](prod|production|dev|staging|local|backup|old))?`
/** What stands before "密码" if it is a password. It is also the code in "文化密码" and "遗传密码", and 绕口令 are rhymes. */
const ACCOUNT =
  "([\\w&+、和与及]|[账帐帳][号户號戶]|用[户戶]名?|使用者|登[录陆入錄]|[邮信郵]箱|服务器|伺服器|数据库|資料庫|系[统統]|[网網][站银銀络絡]?|银行|銀行|支付宝?|淘宝|微信|微博|[电電][脑腦]|手机|手機|管理[员員]|我的|所有|全部|常用|各[种種])"

/**
 * Files that hold keys or passwords. What is only about them has no place here, such as a chapter "credentials.tex", the
 * data "password-survey.csv" or slides of Keynote (".key"): the agent would ask before it reads them.
 */
const KEY_NAMES = [
  /\.env(?!\.(example|sample|template|dist)$)(\.|rc$|$)/,
  /^[._]?(netrc|pgpass|my\.cnf|npmrc|yarnrc(\.yml)?|pypirc|git-credentials|gitconfig|htpasswd|dockercfg|renviron)$/,
  /^\.(s3cfg|boto|databrickscfg|\w*apirc|[\w-]*(token|key|secret)s?)$|^(rclone\.conf|kaggle\.json|token\.(json|pickle))$/,
  /^(id_(rsa|dsa|ecdsa|ed25519)|kestrune\.jsonc?|(mcp-)?auth\.json|service[ _-]?account([ _-]?key)?\.json)$/,
  /\.(pem|p8|p12|pfx|jks|keystore|kdbx?|ppk|ovpn)$/,
  /(^|[._-])(server|client|private|priv|privkey|host|localhost|ssl|tls|ca|cert|rsa|ssh|secret|com|org|net|edu|cn)\.key$/,
  new RegExp(
    `(?<![a-z])(credentials?|passwords?|(access|api|auth|secret|private)[ _-]?(keys?|tokens?))${VARIANT}(${VALUES})?$`
  ),
  // "The Secret.txt" is a book.
  new RegExp(`^((api|app|aws|client|oauth|user)[ _-]?)?secrets?${VARIANT}(${VALUES})?$`),
  new RegExp(`(密钥|密鑰|私钥|私鑰|(^|${ACCOUNT})[ ._-]?(密码|密碼|口令))${VARIANT}(${VALUES}|\\.(${WRITINGS}|md))?$`)
]

/** The addresses in it often contain the token for a service. */
const GIT_SETTINGS = /(^|\/)\.git\/(modules\/.*\/)?config$/

/** Smart approval leaves these to the user too: there, a question too many does no harm. */
const SECRET_FOLDERS = /^(\.(docker|git|kestrune)|gcloud|keychains?)$/
const SECRET_NAMES = [
  /\.env\.|\.(key|asc|gpg|pgp)$/,
  /(?<![a-z])(secrets?|credentials?|passwords?|passwd|(access|api|auth)[_-]?(keys?|tokens?))(?![a-z])/,
  /密码(?!学)|口令|密钥|私钥/
]

/** Hidden files and folders are by custom the settings of programs, and many are code or name some. These aren't. */
const HARMLESS_HIDDEN = [
  /^\.{1,2}$|^\.(kestrune|tmp|(\w+_)?cache|ipynb_checkpoints)$/,
  /^\.(\w*ignore|(git)?keep|env(\.\w+)?|nojekyll|editorconfig|here|zenodo\.json|ds_store)$|\.(md|txt|tex|bib|csv|tsv|log)$/
]

/**
 * Shells, editors, linters, languages, hooks and sign-ins run these files, or the programs that they name, on the side.
 * What only runs when somebody asks for it, such as a Makefile, is missing: the agent asks before it runs that.
 */
const RUN_FOLDERS = [
  // Where a command line has "*", programs take such a name for an option: "--compress-program=sh" makes `sort` run code.
  /^-/,
  // Perl runs such a name as a command, and so do `texcount` and `latexdiff` if a document includes the file.
  /^\||\|$/,
  /^\.(agents|vscode|idea|devcontainer|husky|githooks|github|gitlab|ipython|jupyter|ssh|gnupg|aws|kube|docker)$/,
  /^\.(r|julia|matlab|matplotlib|vim|emacs\.d)$/,
  /^(autostart|start menu|launch(agents|daemons)|systemd|cron\..*)$/,
  /^(renv|packrat|\.?venv|activate\.d|(site|dist)-packages|node_modules|mise)$/
]
const RUN_NAMES = [
  /^config\.(fish|nu)$|\.fish$|profile\.ps1$|^crontab$|^(desktop\.ini|autorun\.inf)$|^mise(\.[\w-]+)?\.toml$/,
  /^(rprofile|renviron)\.site$|^(sys)?profile\.do$|^autoexec\.sas$|^scilab\.ini$|^vmd\.rc$/,
  /^(startup|finish|matlabrc|pathdef)\.m$|^(java)?classpath\.txt$|^octaverc$|^pkg_(add|del)$/,
  /^startup\.jl$|^(julia)?(manifest|localpreferences)\.toml$|^root(logon|logoff|alias)\.(c|py)$/,
  /^latexmkrc$|^texmf\.cnf$|^biber\.conf$/,
  /^((site|user)customize|conftest)\.py$|\.pth$|^activate(_this\.py|\.(bat|csh|nu|ps1|xsh))?$/,
  /^(pylintrc(\.toml)?|matplotlibrc|pyproject\.toml|setup\.cfg|(tox|mypy)\.ini|pip\.(conf|ini))$/,
  /^(jupyter|ipython)\w*_config\.(py|json)$|^kernel\.json$/,
  /\.(config|conf)\.[cm]?[jt]s$|^(package\.json|bunfig\.toml)$|^lefthook(-local)?\.(ya?ml|toml|json)$/,
  /^_(g?vim|ex)rc$|^init\.(el|lua|vim)$|\.(code-workspace|sublime-project)$|^skill\.md$/,
  // Libraries, for which some systems also search the current folder.
  /\.(so(\.[\d.]+)?|dylib|dll)$/,
  // When a folder is shown, Windows fetches what these name as their icon, with the user's credentials.
  /\.(lnk|url|website|scf|(library|searchconnector|search)-ms|(desk)?theme(pack)?)$/
]

/** Later conversations take its text for instructions. */
const INSTRUCTION_NAMES = [/^agents\.md$/]
const SERVER_SETTING_NAMES = [/^config\.json$/]

/** Returns whether the file holds passwords or keys. The agent asks before it reads one. */
export const holdsKeys = (path: string) =>
  matches(path, [KEY_FOLDERS], KEY_NAMES) || GIT_SETTINGS.test(normalizeFileNames(path))

/** Returns whether the file may contain passwords or keys. Smart approval never allows access to it. */
export const isApprovalProtectedPath = (path: string) =>
  holdsKeys(path) || matches(path, [SECRET_FOLDERS], SECRET_NAMES)

/**
 * Returns whether other programs run the file without being asked to. A whole project or home directory may be in a
 * hidden folder, so the path has to be relative to it.
 */
export const isRunAutomatically = (path: string) => isHiddenSetting(path) || matches(path, RUN_FOLDERS, RUN_NAMES)

const isHiddenSetting = (path: string) =>
  normalizeFileNames(path)
    .split("/")
    .some((segment) => segment.startsWith(".") && !HARMLESS_HIDDEN.some((pattern) => pattern.test(segment)))

/** Returns whether the agent follows the file in every conversation. */
export const isInstructionFile = (path: string) => matches(path, [], INSTRUCTION_NAMES)

/** Returns whether a change to the file could do more than was approved. Smart approval never allows it. */
export const isUsedAutomatically = (path: string) =>
  isRunAutomatically(path) || isInstructionFile(path) || matches(path, [], SERVER_SETTING_NAMES)

function matches(path: string, folders: readonly RegExp[], names: readonly RegExp[]) {
  const segments = normalizeFileNames(path).split("/")
  const name = segments.findLast((segment) => segment !== "" && segment !== ".") ?? ""
  return (
    segments.some((segment) => folders.some((pattern) => pattern.test(segment))) ||
    names.some((pattern) => pattern.test(name))
  )
}

/**
 * Normalizes the names in a path as file systems do: some ignore case, invisible characters, Unicode forms, and dots,
 * spaces or a stream's type at the end.
 */
export const normalizeFileNames = (path: string) => path.split(/[\\/]/).map(normalizeName).join("/")

const normalizeName = (segment: string) =>
  segment === ".."
    ? segment
    : segment
        .normalize("NFKC")
        .replace(/\p{Default_Ignorable_Code_Point}/gu, "")
        .replace(/::\$\w+$/, "")
        .replace(/(?<=.)[. ]+$/, "")
        .toLowerCase()

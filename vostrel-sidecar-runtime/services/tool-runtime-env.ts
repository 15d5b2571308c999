/*
 * Collects the variables that tell the agent runtime which helper programs and data folders to
 * use. `resolveToolRuntimeEnv` passes one `ProgramSearch` to a resolver for each program, and each
 * resolver here tries a configured path first and then its own fallbacks. A program that isn't
 * found causes a warning instead of an error, and its variable is left out of the result.
 */
import { existsSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';
import { type Environment, SETTING } from '../../base/common/setting-names';
import { resolveCodexHome } from './codex-home';
import {
  codexSupportPathDirsForBinary,
  type ProgramSearch,
  resolveCodexBin,
} from './codex-programs';
import {
  executableName,
  executableOnPath,
  firstExecutable,
  getHomePath,
  isExecutableFile,
  type Logger,
  type RuntimeApplication,
  resolveHelperBinaryEnvOverride,
} from './executables';
import { stackCatalogPath } from './stack-catalog-init';

export interface ToolRuntimeOptions {
  app: RuntimeApplication;
  env?: Environment;
  /** The path of the git program that the main process uses. */
  gitBinPath?: string;
  /**
   * Passed on as it is, without a search or a check. If it is missing, the result has no variable
   * for it.
   */
  githubCliPath?: string;
  platform?: NodeJS.Platform;
  arch?: string;
  logger?: Logger;
}

/** Finds ripgrep. Packaged applications contain it, and development builds use the one in PATH. */
export function resolveRipgrepBin({ app, env, platform, logger }: ProgramSearch) {
  const override = resolveHelperBinaryEnvOverride(SETTING.ripgrepPath, env, logger);
  if (override) return override;
  const shipped = app.isPackaged
    ? join(app.resourcesPath, 'bin', executableName('rg', platform))
    : executableOnPath('rg', env, platform);
  if (shipped && existsSync(shipped)) return shipped;
  logger.warn(
    `[runtime-env] ripgrep binary not found at ${shipped ?? 'PATH'}; search tools will rely on PATH.`,
  );
  return undefined;
}

/** Finds the Claude program. A configured path takes precedence, followed by the bundled program and installed ones. */
export function resolveClaudeCliPath({ app, env, platform, logger }: ProgramSearch) {
  // The second variable is read only if the first yields no path, so the application's own setting
  // wins if both are usable.
  const override =
    resolveHelperBinaryEnvOverride('VOSTREL_CLAUDE_CLI_PATH', env, logger) ??
    resolveHelperBinaryEnvOverride('CLAUDE_CODE_CLI_PATH', env, logger);
  if (override) return override;
  const name = executableName('claude', platform);
  const shipped = join(
    app.resourcesPath,
    'vostrel-sidecar-runtime/python/lib/site-packages-vostrel/claude_agent_sdk/_bundled',
    name,
  );
  // The path is also built for development builds, but only a packaged application uses it.
  if (app.isPackaged && isExecutableFile(shipped)) {
    logger.info(`[claude] Using bundled CLI binary: ${shipped}`);
    return shipped;
  }
  // The order decides which of several installations is used. The fixed folders at the end matter
  // on macOS, where an application opened from the Finder doesn't get the PATH of the user's
  // shell.
  const installed = firstExecutable([
    join(getHomePath(app), '.local/bin', name),
    executableOnPath('claude', env, platform),
    join('/opt/homebrew/bin', name),
    join('/usr/local/bin', name),
  ]);
  if (installed) {
    logger.info(`[claude] Using installed CLI binary: ${installed}`);
  } else {
    logger.warn(
      '[claude] Claude CLI binary not found; delegated Claude tools will stay hidden until Claude Code is installed or VOSTREL_CLAUDE_CLI_PATH is set.',
    );
  }
  return installed;
}

/** Finds the git program for the agent runtime. A configured path takes precedence, followed by `gitBinPath`. */
export function resolveGitBin(search: ProgramSearch, gitBinPath?: string): string | undefined {
  const { app, env, platform, logger } = search;
  const override = resolveHelperBinaryEnvOverride(SETTING.gitPath, env, logger);
  if (override) return override;
  // Requires an absolute path, because `existsSync` would look for a bare name such as "git" in
  // the current folder.
  if (gitBinPath && isAbsolute(gitBinPath) && existsSync(gitBinPath)) return gitBinPath;
  // Unlike the search for ripgrep, this one also looks in the resources folder in development
  // builds.
  const shipped = join(app.resourcesPath, 'git', 'bin', executableName('git', platform));
  if (existsSync(shipped)) return shipped;
  logger.warn(
    `[runtime-env] bundled git binary not found at ${shipped}; project_bash will rely on its sandbox PATH.`,
  );
  return undefined;
}

/** Returns the environment variables that tell the agent runtime where its programs and data are. */
export function resolveToolRuntimeEnv({
  app,
  env = process.env,
  gitBinPath,
  githubCliPath,
  platform = process.platform,
  arch = process.arch,
  logger = console,
}: ToolRuntimeOptions): Record<string, string> {
  const search: ProgramSearch = { app, env, platform, arch, logger };
  const chosenCatalog = env[SETTING.stackCatalogPath]?.trim();
  const defaultCatalog = stackCatalogPath(app);
  // The default path is passed on only if the file exists. A path chosen in the environment is
  // passed on unchecked, apart from trimming, and a blank one counts as not chosen.
  const existingCatalog = existsSync(defaultCatalog) ? defaultCatalog : undefined;
  const codexBin = resolveCodexBin(search);
  const supportPaths = codexBin ? codexSupportPathDirsForBinary(codexBin) : [];
  // The support folders come first, so that their programs win over others of the same name. On
  // macOS or Linux, the folder `/opt/x` and the PATH `/usr/bin` give `/opt/x:/usr/bin`. An unset
  // PATH is skipped, because it would leave an empty entry.
  const searchPath = [...supportPaths, env.PATH].filter(Boolean).join(delimiter);
  // PATH is included only if there are support folders to add. The migration variable is "1"
  // unless the environment contains exactly "0", so even "false" gives "1".
  const variables: Record<string, string | undefined> = {
    CODEX_HOME: resolveCodexHome(app, logger, env),
    VOSTREL_CODEX_AUTH_MIGRATE: env.VOSTREL_CODEX_AUTH_MIGRATE === '0' ? '0' : '1',
    VOSTREL_CODEX_OAUTH_STORE_DIR: join(app.userDataPath, 'codex-oauth'),
    [SETTING.userDataPath]: app.userDataPath,
    VOSTREL_GITHUB_CLI_BIN: githubCliPath,
    [SETTING.stackCatalogPath]: chosenCatalog || existingCatalog,
    [SETTING.ripgrepPath]: resolveRipgrepBin(search),
    VOSTREL_CODEX_BIN: codexBin,
    PATH: supportPaths.length > 0 ? searchPath : undefined,
    VOSTREL_CLAUDE_CLI_PATH: resolveClaudeCliPath(search),
    [SETTING.gitPath]: resolveGitBin(search, gitBinPath),
  };
  // Removes undefined and empty values, so that no variable is set to the text "undefined" or to
  // nothing. The text "0" is truthy and therefore stays.
  return Object.fromEntries(
    Object.entries(variables).filter((entry): entry is [string, string] => Boolean(entry[1])),
  );
}

import { realpathSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Environment } from '../../base/common/setting-names';
import { isFolder } from '../../base/node/is-folder';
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

export interface ProgramSearch {
  app: RuntimeApplication;
  env: Environment;
  platform: NodeJS.Platform;
  arch: string;
  logger: Logger;
}

const CODEX_TARGET_TRIPLES: Record<string, string> = {
  'darwin-x64': 'x86_64-apple-darwin',
  'darwin-arm64': 'aarch64-apple-darwin',
  'linux-x64': 'x86_64-unknown-linux-musl',
  'linux-arm64': 'aarch64-unknown-linux-musl',
  'win32-x64': 'x86_64-pc-windows-msvc',
  'win32-arm64': 'aarch64-pc-windows-msvc',
};

/** Finds a Codex program that the user has installed. */
export function resolveInstalledCodexBin({ app, env, platform, logger }: ProgramSearch) {
  const name = executableName('codex', platform);
  const home = getHomePath(app);
  const program = firstExecutable([
    join(home, 'Applications/Codex.app/Contents/Resources', name),
    join(home, '.local/bin', name),
    executableOnPath('codex', env, platform),
    join('/Applications/Codex.app/Contents/Resources', name),
    join('/opt/homebrew/bin', name),
    join('/usr/local/bin', name),
  ]);
  if (program) {
    logger.info(`[codex] Using installed CLI binary: ${program}`);
  } else {
    logger.warn(
      '[codex] Codex CLI binary not found; delegated Codex tools will stay hidden until Codex is installed or VOSTREL_CODEX_BIN is set.',
    );
  }
  return program;
}

const codexBinaryCandidates = (folder: string, triple: string, name: string) =>
  ['bin', 'codex'].map((subfolder) => join(folder, 'vendor', triple, subfolder, name));

/**
 * Returns the folders that may contain the Codex package for this platform. With pnpm, for example, `codex` is a link,
 * and the package is next to the link's target.
 */
function devCodexPackageRoots(app: RuntimeApplication, platform: string, arch: string): string[] {
  const packages = join(dirname(app.applicationPath), 'node_modules/@openai');
  const platformPackage = join(packages, `codex-${platform}-${arch}`);
  try {
    const realPackages = dirname(realpathSync(join(packages, 'codex')));
    const linkedPackage = join(realPackages, basename(platformPackage));
    return [...new Set([platformPackage, linkedPackage])];
  } catch {
    return [platformPackage];
  }
}

/**
 * Finds the Codex program that is bundled with the application: for this platform, or else a launcher for all
 * platforms.
 */
function resolveShippedCodexBin({ app, platform, logger }: ProgramSearch, triple?: string) {
  const folder = join(app.resourcesPath, 'codex-bin');
  const name = executableName('codex', platform);
  const program = triple && firstExecutable(codexBinaryCandidates(folder, triple, name));
  if (program) {
    logger.info(`[codex] Using bundled CLI binary: ${program}`);
    return program;
  }
  const launcher = join(folder, name);
  if (isExecutableFile(launcher)) {
    logger.info(`[codex] Using bundled CLI launcher: ${launcher}`);
    return launcher;
  }
  logger.info('[codex] Bundled CLI binary not found; checking installed Codex locations.');
  return undefined;
}

/** Finds the Codex program in the `node_modules` folder of a development build. */
function resolveDevCodexBin({ app, platform, arch, logger }: ProgramSearch, triple?: string) {
  if (!triple) {
    logger.warn(
      `[codex] No dev dependency binary for ${platform}-${arch}; checking installed Codex locations.`,
    );
    return undefined;
  }
  const name = executableName('codex', platform);
  const roots = devCodexPackageRoots(app, platform, arch);
  const program = firstExecutable(
    roots.flatMap((root) => codexBinaryCandidates(root, triple, name)),
  );
  if (program) {
    logger.info(`[codex] Using dev dependency binary: ${program}`);
    return program;
  }
  const searchedFolders = roots.map((root) => `${root}/vendor/${triple}`).join(' or ');
  logger.warn(
    `[codex] Dev dependency binary not found under ${searchedFolders}; checking installed Codex locations.`,
  );
  return undefined;
}

export function resolveCodexBin(search: ProgramSearch): string | undefined {
  const { app, env, platform, arch, logger } = search;
  const override = resolveHelperBinaryEnvOverride('VOSTREL_CODEX_BIN', env, logger);
  if (override) return override;
  const triple = CODEX_TARGET_TRIPLES[`${platform}-${arch}`];
  const program = app.isPackaged
    ? resolveShippedCodexBin(search, triple)
    : resolveDevCodexBin(search, triple);
  return program ?? resolveInstalledCodexBin(search);
}

/** Returns the folders with additional programs that some Codex installations contain. */
export const codexSupportPathDirsForBinary = (codexBin: string): string[] =>
  ['codex-path', 'path'].map((name) => join(dirname(dirname(codexBin)), name)).filter(isFolder);

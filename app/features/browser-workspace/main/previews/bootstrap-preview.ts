import { realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { quoteForShell } from '../../../../../base/common/quote-for-shell';
import { isPathInsideRoot } from '../../../../../base/node/file-identity';
import { pathExists } from '../../../../../base/node/path-exists';
import {
  hasLockfile,
  isPackageManager,
  type PackageManager,
} from '../../../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../../../base/node/project/project-files';
import type { PreviewConfig } from '../../contract/previews';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import { SECOND_TRY } from './server/preview-server';
import { readinessTimeoutOf } from './server/wait-for-ready';

interface PreviewBootstrapCommand {
  command: string;
  args: string[];
  /** How much longer the server may take to answer. */
  allowanceMs: number;
}

const PREVIEW_INSTALL_ALLOWANCE_MS = 300_000;

async function findLockedFolder(
  root: string,
  folder: string,
  manager: PackageManager,
): Promise<string> {
  for (let place = folder; ; place = dirname(place)) {
    if (await hasLockfile(getProjectFiles(place), manager)) return place;
    if (place === root) break;
  }
  throw new Error(
    `Commit a ${manager} lockfile before moving so preview dependencies can be installed reliably.`,
  );
}

const installCommand = (manager: PackageManager) =>
  manager === 'npm'
    ? ['npm', 'ci', '--no-audit', '--no-fund']
    : [manager, 'install', '--frozen-lockfile'];

/**
 * For a checkout that has only its files yet: a server that a package manager starts gets the packages
 * installed first, exactly as they were locked.
 */
async function bootstrapPreview(
  dependencyRoot: string,
  cwd: string,
  command: string,
  args: readonly string[],
): Promise<PreviewBootstrapCommand> {
  const words = basename(command) === 'env' ? args : [command, ...args];
  const manager = basename(words[0] ?? '');
  if (!isPackageManager(manager)) return { command, args: [...args], allowanceMs: 0 };
  const [root, folder] = [await realpath(dependencyRoot), await realpath(cwd)];
  if (!isPathInsideRoot(root, folder)) {
    throw new Error('Preview dependency directory must be inside the project.');
  }
  const locked = await findLockedFolder(root, folder, manager);
  if (process.platform === 'win32') {
    throw new Error(
      'Automatic handoff dependency setup currently requires macOS or Linux. Install the saved dependencies and start the preview manually.',
    );
  }
  const script = [
    'set -e',
    `if [ -z "$${SECOND_TRY}" ]; then`,
    `cd ${quoteForShell(locked)}`,
    "printf '%s\\n' 'Installing saved preview dependencies…'",
    installCommand(manager).map(quoteForShell).join(' '),
    'fi',
    `cd ${quoteForShell(folder)}`,
    'exec "$@"',
  ].join('\n');
  return {
    command: '/bin/sh',
    args: ['-c', script, 'vostrel-preview-bootstrap', command, ...args],
    allowanceMs: PREVIEW_INSTALL_ALLOWANCE_MS,
  };
}

/** The recipe with all that has to come first in a folder that was just restored. */
export async function withPackages(
  recipe: PreviewConfig,
  dependencyRoot: string,
): Promise<PreviewConfig> {
  if (recipe.shell?.enabled) return recipe;
  const { cwd, command, args, readinessCheck } = recipe;
  const { allowanceMs, ...launch } = await bootstrapPreview(dependencyRoot, cwd, command, args);
  const timeoutMs = readinessTimeoutOf(recipe) + allowanceMs;
  return { ...recipe, ...launch, readinessCheck: { ...readinessCheck, timeoutMs } };
}

/** What package managers leave in their folder once all of it is there. */
const INSTALLED = ['.package-lock.json', '.yarn-integrity', '.yarn-state.yml', '.modules.yaml'];

const hasPackages = async (folder: string): Promise<boolean> => {
  const notes = INSTALLED.map((name) => pathExists(join(folder, 'node_modules', name)));
  return (await Promise.all(notes)).includes(true);
};

/** A recipe that came along into a new worktree finds none of its packages there, or some. */
export async function withMissingPackages(
  { hasMovedPreview, canonicalProjectPath: root }: BrowserWorkspaceRecord,
  recipe: PreviewConfig,
): Promise<PreviewConfig> {
  if (!hasMovedPreview || !root) return recipe;
  if ((await hasPackages(root)) || (await hasPackages(recipe.cwd))) return recipe;
  // Without a lock file nobody knows which ones: the server itself says what it lacks.
  return withPackages(recipe, root).catch(() => recipe);
}

import { realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { getRecordOrEmptyObject } from '../../../../../base/common/is-record';
import { isPathInsideRoot } from '../../../../../base/node/file-identity';
import {
  type PackageManager,
  type PackageManifest,
  packageManager,
  readPackageManifest,
} from '../../../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../../../base/node/project/project-files';
import type { PortablePreviewConfig } from '../../contract/runtime-handoff';

interface Framework {
  dependency: string;
  port: number;
  script: RegExp;
  args: string[];
}

const FRAMEWORKS: Framework[] = [
  {
    dependency: 'vite',
    port: 5173,
    script: /^vite(?:\s+-.*)?$/,
    args: ['--host', '127.0.0.1', '--strictPort'],
  },
  {
    dependency: 'next',
    port: 3000,
    script: /^next\s+dev(?:\s|$)/,
    args: ['--hostname', '127.0.0.1'],
  },
  {
    dependency: 'astro',
    port: 4321,
    script: /^astro\s+dev(?:\s|$)/,
    args: ['--host', '127.0.0.1'],
  },
];
const PROJECT_FOLDERS = ['.', 'frontend', 'web', 'client', 'app'];
/** Matches scripts without characters that have a special meaning in a shell. */
const PLAIN_SCRIPT = /^[\w .\-/=]+$/;
const PORT = /(?:--port=|--port\s+|-p\s+)(\d+)(?=\s|$)/;
const READY_WITHIN_MS = 60_000;

/** Returns how to start the "dev" script, or null if the script does anything except start a known framework. */
function createPreviewConfig(
  cwdRelative: string,
  manifest: PackageManifest,
  manager: PackageManager,
): PortablePreviewConfig | null {
  const { dev } = getRecordOrEmptyObject(manifest.scripts);
  if (typeof dev !== 'string' || !PLAIN_SCRIPT.test(dev)) return null;
  const dependencies = {
    ...getRecordOrEmptyObject(manifest.dependencies),
    ...getRecordOrEmptyObject(manifest.devDependencies),
  };
  const framework = FRAMEWORKS.find(
    ({ dependency, script }) => Object.hasOwn(dependencies, dependency) && script.test(dev.trim()),
  );
  if (!framework) return null;
  const port = Number(PORT.exec(dev)?.[1] ?? framework.port);
  if (port < 1 || port > 65_535) return null;
  // npm needs a separator. Without it, npm would interpret the following arguments itself.
  const separator = manager === 'npm' ? ['--'] : [];
  const args = [...framework.args, '--port', String(port)];
  return {
    version: 1,
    cwdRelative,
    argv: [manager, 'run', 'dev', ...separator, ...args],
    expectedUrl: `http://127.0.0.1:${port}/`,
    readinessCheck: { type: 'http', timeoutMs: READY_WITHIN_MS },
  };
}

/**
 * Returns how to start the project's app, or null if there is no known app or several of them. An app in the project's
 * root takes precedence.
 */
export async function discoverProjectPreview(
  projectPath: string,
): Promise<PortablePreviewConfig | null> {
  const root = await realpath(projectPath).catch(() => null);
  if (!root) return null;
  const rootManager = await packageManager(
    getProjectFiles(root),
    await readPackageManifest(getProjectFiles(root)),
  );
  const defaultManager = rootManager === undefined ? 'npm' : rootManager;
  const configs: PortablePreviewConfig[] = [];
  for (const name of PROJECT_FOLDERS) {
    const folder: string | null = await realpath(join(root, name)).catch(() => null);
    if (!folder || !isPathInsideRoot(root, folder)) continue;
    const manifest = await readPackageManifest(getProjectFiles(folder));
    if (!manifest) continue;
    const specifiedManager = await packageManager(getProjectFiles(folder), manifest);
    // Use the default only for undefined. Null means that several package managers are possible, so don't pick one.
    const manager = specifiedManager === undefined ? defaultManager : specifiedManager;
    const config = manager && createPreviewConfig(relative(root, folder) || '.', manifest, manager);
    if (config && folder === root) return config;
    if (config) configs.push(config);
  }
  const [only, ...others] = configs;
  return only && others.length === 0 ? only : null;
}

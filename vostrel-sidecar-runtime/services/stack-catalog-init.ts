import { randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Logger, RuntimeApplication } from './executables';

const STACK_CATALOG_FILENAME = 'stack-catalog.yaml';
const DEFAULT_STACK_CATALOG_FILENAME = 'default_stack_catalog.yaml';

export interface SeedResult {
  status: 'created' | 'already-exists' | 'failed';
  sourcePath: string;
  targetPath: string;
  error?: unknown;
}

/**
 * Returns the path of the user's stack catalog: a list of technology stacks that agents suggest for new projects.
 * Earlier versions stored it in another folder, where it may still be.
 */
export function stackCatalogPath({ userDataPath }: RuntimeApplication): string {
  const older = join(userDataPath, 'preferences', STACK_CATALOG_FILENAME);
  const hasOlder = statSync(older, { throwIfNoEntry: false })?.isFile();
  return hasOlder ? older : join(userDataPath, STACK_CATALOG_FILENAME);
}

export function resolveBundledStackCatalogPath(app: RuntimeApplication): string {
  const root = app.isPackaged
    ? join(app.resourcesPath, 'vostrel-sidecar-runtime')
    : dirname(app.applicationPath);
  return join(root, 'agent', 'vostrel_core', DEFAULT_STACK_CATALOG_FILENAME);
}

/**
 * Creates the file with the list of technology stacks that agents suggest to the user, unless the file already exists.
 * Returns errors instead of throwing them, because the application can start without the list.
 */
export function seedStackCatalog(app: RuntimeApplication, logger: Logger = console): SeedResult {
  const sourcePath = resolveBundledStackCatalogPath(app);
  const targetPath = stackCatalogPath(app);
  const alreadyExists = (): SeedResult => {
    logger.info(`[stack-catalog] User stack catalog already exists at ${targetPath}`);
    return { status: 'already-exists', sourcePath, targetPath };
  };
  const unique = `${process.pid}-${Date.now()}-${randomUUID()}`;
  const draft = join(dirname(targetPath), `.${basename(targetPath)}.tmp-${unique}`);
  try {
    mkdirSync(dirname(targetPath), { recursive: true });
    if (existsSync(targetPath)) return alreadyExists();
    if (!existsSync(sourcePath)) {
      throw new Error(`Bundled stack catalog not found at ${sourcePath}`);
    }
    writeFileSync(draft, readFileSync(sourcePath), { flag: 'wx', mode: 0o600 });
    // Checks again, because another process may have created the catalog in the meantime.
    if (existsSync(targetPath)) {
      rmSync(draft, { force: true });
      return alreadyExists();
    }
    renameSync(draft, targetPath);
    logger.info(`[stack-catalog] Created stack catalog at ${targetPath} from ${sourcePath}`);
    return { status: 'created', sourcePath, targetPath };
  } catch (error) {
    rmSync(draft, { force: true });
    logger.warn(`[stack-catalog] Failed to seed stack catalog at ${targetPath}:`, error);
    return { status: 'failed', sourcePath, targetPath, error };
  }
}

/*
 * Provides the programs of Claude and Codex in the versions that the manifest pins, and returns
 * the environment variables with their paths. For each program, a path set by the user wins;
 * otherwise the installed folder is verified and, if that fails, replaced by a fresh download. New
 * files are unpacked and tested in a working folder, which is renamed to its final name as the
 * last step. Older versions are pruned afterwards, as far as no process uses them.
 */
import { constants, existsSync } from 'node:fs';
import { access, mkdir, mkdtemp, readdir, rename, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import type { Environment } from '../../../base/common/setting-names';
import { SharedFlights } from '../../../base/common/single-flight';
import { deleteFileOrFolder } from '../../../base/node/remove-tree';
import { type RunOptions, runProgram } from '../../../base/node/run-program';
import type { ProviderRuntimeProgress } from '../../shared/channels/desktop-setup';
import { downloadArchive } from './download-archive';
import {
  assertValidRuntimeDownload,
  type ProviderRuntime,
  readPinnedRuntimes,
} from './runtime-manifest';
import { containedPath, isFolderAndNotSymlink, verifyInstalled } from './verify-installed';

const WORKING_FOLDER = '.install-';
/**
 * Matches the names that provide gives to folders: version, architecture and checksum, as in
 * 1.2.3-arm64- followed by 64 hexadecimal digits. Working folders don't match, so pruning leaves
 * them alone.
 */
const VERSION_FOLDER = /^\d+\.\d+\.\d+-(?:arm64|x64)-[0-9a-f]{64}$/;
const EXTRACTION_MS = 120_000;
const PROBE_MS = 30_000;
const OPEN_FILES_MS = 5000;

export type ProviderName = 'claude' | 'codex';

export interface InstallerOptions {
  resourcesPath: string;
  userDataPath: string;
  /** The required prefix of every archive's URL. */
  downloadPrefix: string;
  signal: AbortSignal;
  onProgress: (provider: ProviderName, progress: ProviderRuntimeProgress) => void;
  fetch?: typeof globalThis.fetch;
  env?: Environment;
  arch?: string;
  /** The path of `lsof`, which lists the processes that have files open. */
  openFilesTool?: string;
}

/**
 * Returns the output of a program that exits with 0. For any other result it throws the first
 * explanation available, preferring what the program itself wrote to stderr.
 */
async function run(program: string, parameters: string[], options: RunOptions): Promise<string> {
  const { code, stdout, stderr, failure, reason } = await runProgram(program, parameters, options);
  if (code === 0) return stdout.toString();
  throw new Error(`${program} failed: ${stderr.trim() || reason || failure || `code ${code}`}`);
}

/** Installs the pinned versions of the agents' programs, and verifies them at each start. */
export class ProviderRuntimeInstaller {
  /**
   * Calls of ensure that overlap share one installation. Two at once would delete each other's
   * working folders.
   */
  private readonly passes = new SharedFlights<Record<string, string>>();
  private readonly env: Environment;
  private readonly arch: string;
  private readonly manifestPath: string;

  constructor(private readonly options: InstallerOptions) {
    this.env = options.env ?? process.env;
    this.arch = options.arch ?? process.arch;
    this.manifestPath = join(options.resourcesPath, 'provider-runtime-manifest.json');
  }

  /**
   * Installs missing programs. Returns the environment variables that tell the agent runtime where the programs are.
   */
  ensure = (): Promise<Record<string, string>> => this.passes.run('install', () => this.install());

  private async install(): Promise<Record<string, string>> {
    const runtimes = await readPinnedRuntimes(this.manifestPath, this.arch);
    const root = join(this.options.userDataPath, 'runtimes');
    await mkdir(root, { recursive: true });
    if (!(await isFolderAndNotSymlink(root)))
      throw new Error('Runtime storage must be a directory');
    // Waits for all programs, even if one can't be installed. The next attempt then has to install only the failed one.
    const results = await Promise.allSettled(runtimes.map((each) => this.provide(each, root)));
    // Merges the variables of all programs. If some failed, the first failure in the manifest's
    // order is thrown, even if another one happened earlier.
    return Object.assign(
      {},
      ...results.map((result) => {
        if (result.status === 'rejected') throw result.reason;
        return result.value;
      }),
    );
  }

  private async provide(runtime: ProviderRuntime, root: string): Promise<Record<string, string>> {
    this.options.signal.throwIfAborted();
    const isCodex = runtime.provider === 'codex';
    const key = isCodex ? 'VOSTREL_CODEX_BIN' : 'VOSTREL_CLAUDE_CLI_PATH';
    // A value of only spaces counts as unset. For Claude, CLAUDE_CODE_CLI_PATH serves as a second
    // choice.
    const override =
      this.env[key]?.trim() || (!isCodex && this.env.CLAUDE_CODE_CLI_PATH?.trim()) || null;
    if (override) {
      // A missing file makes stat throw its own error. A relative path is refused because its
      // meaning would depend on the working directory of whoever starts the program.
      if (!isAbsolute(override) || !(await stat(override)).isFile()) {
        throw new Error(`Invalid ${key} override`);
      }
      await access(override, constants.X_OK);
      // Reports the full size as received, so the progress counts as complete although nothing was
      // downloaded.
      this.report(runtime, 'Ready', runtime.archive.size);
      return { [key]: override };
    }

    // Comes after the override, so a program chosen by the user works without a valid download
    // entry.
    assertValidRuntimeDownload(runtime, this.options.downloadPrefix);
    const { version, archive } = runtime;
    const providerFolder = join(root, runtime.provider);
    await mkdir(providerFolder, { recursive: true });
    if (!(await isFolderAndNotSymlink(providerFolder))) {
      throw new Error('Provider storage must be a directory');
    }
    // With the checksum in the name, a changed archive gets a new folder even if its version
    // number stays the same.
    const folder = join(providerFolder, `${version}-${this.arch}-${archive.sha256}`);
    this.report(runtime, 'Checking', 0);
    if (!(await verifyInstalled(folder, runtime))) {
      await this.replace(runtime, folder, providerFolder);
    }
    // Runs only once the current version is in place, so a failed installation doesn't cost the
    // user an older one.
    await this.pruneOlder(providerFolder, folder);
    this.report(runtime, 'Ready', archive.size);
    const program = containedPath(folder, runtime.entrypoint);
    // Claude's program is told not to update itself, because it has to stay at the pinned version.
    return isCodex
      ? { [key]: program }
      : { [key]: program, VOSTREL_MANAGED_CLAUDE_CLI_PATH: program, DISABLE_AUTOUPDATER: '1' };
  }

  private report(
    { provider, archive }: ProviderRuntime,
    phase: ProviderRuntimeProgress['phase'],
    received: number,
  ): void {
    this.options.onProgress(provider as ProviderName, { phase, received, total: archive.size });
  }

  private async replace(
    runtime: ProviderRuntime,
    folder: string,
    providerFolder: string,
  ): Promise<void> {
    // The folder exists but failed its verification. It has to go first, since rename can't
    // replace a folder that has content, and it may go only if no process has its files open.
    if (existsSync(folder)) {
      if (!(await this.isUnused(folder))) {
        throw new Error(`${runtime.provider} is in use. Close its running sessions and retry.`);
      }
      await deleteFileOrFolder(folder);
    }
    // Removes what an interrupted installation left behind, for example after the app was closed
    // during a download.
    for (const name of await readdir(providerFolder)) {
      if (name.startsWith(WORKING_FOLDER)) await deleteFileOrFolder(join(providerFolder, name));
    }
    // Lies next to the final folder, so that the rename stays within one file system, where it is
    // a single step.
    const working = await mkdtemp(join(providerFolder, WORKING_FOLDER));
    try {
      const unpacked = join(working, 'unpacked');
      await this.unpack(runtime, join(working, 'runtime.tgz'), unpacked);
      // Renames the folder only after everything has been unpacked, so that a folder with this name is always complete.
      await rename(unpacked, folder);
    } finally {
      // After a success the unpacked folder has already moved away and only the archive is left to
      // delete. A failure to delete is ignored, so it can't hide the original error; the next
      // replacement removes the rest.
      await deleteFileOrFolder(working).catch(() => {});
    }
  }

  /**
   * Downloads, extracts, verifies and finally starts the program once. The order matters: the
   * archive is extracted only after its checksum matched, and the program runs only after its
   * files have been verified.
   */
  private async unpack(runtime: ProviderRuntime, archive: string, folder: string): Promise<void> {
    const { resourcesPath, signal } = this.options;
    await downloadArchive(runtime.archive, archive, {
      fetch: this.options.fetch ?? fetch,
      signal,
      onReceived: (received) => this.report(runtime, 'Downloading', received),
    });
    await mkdir(folder);
    this.report(runtime, 'Installing', runtime.archive.size);
    // The extractor runs with the Python that comes with the app, and PYTHONHOME makes that Python
    // use its own library. It is also told not to write bytecode files, which would otherwise end
    // up among the app's resources.
    const pythonHome = join(resourcesPath, 'vostrel-sidecar-runtime', 'python');
    const extractor = join(resourcesPath, 'extract-provider-runtime.py');
    await run(
      join(pythonHome, 'bin', 'python3'),
      [extractor, archive, folder, this.manifestPath, runtime.provider, this.arch],
      {
        timeoutMs: EXTRACTION_MS,
        signal,
        env: {
          ...this.env,
          PYTHONHOME: pythonHome,
          PYTHONDONTWRITEBYTECODE: '1',
          PYTHONPATH: '',
        },
      },
    );
    if (!(await verifyInstalled(folder, runtime))) {
      throw new Error('Installed runtime verification failed');
    }
    const output = await run(containedPath(folder, runtime.entrypoint), ['--version'], {
      timeoutMs: PROBE_MS,
      signal,
      env: { ...this.env, DISABLE_AUTOUPDATER: '1' },
    });
    // Compares whole words, so for the pin 1.2.3 the output "1.2.3 (Claude Code)" passes, while
    // "1.2.30" doesn't.
    if (!output.trim().split(/\s+/).includes(runtime.version)) {
      throw new Error('Provider runtime version does not match its pin');
    }
  }

  /**
   * Removes older versions, but keeps the latest of them, which is needed if the user goes back to the previous
   * release.
   */
  private async pruneOlder(providerFolder: string, current: string): Promise<void> {
    const names = (await readdir(providerFolder)).filter((name) => VERSION_FOLDER.test(name));
    const older = await Promise.all(
      names
        .map((name) => join(providerFolder, name))
        .filter((path) => path !== current)
        .map(async (path) => ({ path, time: (await stat(path)).mtimeMs })),
    );
    // Sorts by modification time, newest first, and skips the first entry. With older folders from
    // the times 30, 20 and 10, the one from 30 stays and the other two are surplus; a single older
    // folder always stays.
    const [, ...surplus] = older.sort((a, b) => b.time - a.time);
    for (const { path } of surplus) {
      // A version in use is left for a later pass. A failed deletion is only logged, because the
      // current version works without it.
      if (!(await this.isUnused(path))) continue;
      await deleteFileOrFolder(path).catch((error) =>
        console.warn('[provider-setup] Old runtime cleanup skipped:', error),
      );
    }
  }

  /**
   * Returns whether no process has files in the folder open. If `lsof` fails or is missing, the folder counts as used.
   */
  private async isUnused(folder: string): Promise<boolean> {
    const tool = this.options.openFilesTool ?? '/usr/sbin/lsof';
    const result = await runProgram(tool, ['-t', '+D', folder], { timeoutMs: OPEN_FILES_MS });
    // When lsof finds nothing it exits with 1, but it does so after errors too. Only empty output
    // and an empty stderr tell the two apart, so even a mere warning makes the folder count as
    // used.
    return result.code === 1 && result.stdout.length === 0 && result.stderr === '';
  }
}

import { lstat, readFile, realpath } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { getErrorMessage } from '../../../base/common/message-of';
import { getSha256OfFile } from '../../../base/node/file-digest';
import { isPathInsideRoot } from '../../../base/node/file-identity';
import { pathExists } from '../../../base/node/path-exists';
import { RepositoryFailure } from '../repository-failure';

/** Describes the `gh` that is packaged with the application, for each platform. */
interface Manifest {
  version: string;
  targets: Readonly<Record<string, { binary_sha256: string } | undefined>>;
}

export const createUnavailableProgramFailure = (
  reason = 'The packaged GitHub executor or sandbox is unavailable.',
) => new RepositoryFailure('EXECUTION_UNAVAILABLE', reason, { outcome: 'not_started' });

/**
 * The error message if `gh` is missing. The user has to restart Vostrel, because it copies the installed `gh` into the
 * application only when it starts.
 */
const NOT_INSTALLED = 'Install GitHub CLI (gh), then restart Vostrel.';

/**
 * Finds the packaged `gh`. It receives credentials for GitHub, so its hash is verified whenever the file has changed.
 */
export class GitHubCliProgram {
  private verified = '';

  constructor(
    private readonly resourceRoot: string,
    private readonly executablePath: string,
  ) {}

  /** Returns the program's real path. Throws an error if it isn't the packaged program. */
  async find(): Promise<string> {
    try {
      return await this.verify();
    } catch (error) {
      console.warn('[repository] the packaged gh is unavailable:', getErrorMessage(error));
      throw createUnavailableProgramFailure(
        (await pathExists(this.executablePath)) ? undefined : NOT_INSTALLED,
      );
    }
  }

  private async verify(): Promise<string> {
    const [root, path, status] = await Promise.all([
      realpath(this.resourceRoot),
      realpath(this.executablePath),
      lstat(this.executablePath, { bigint: true }),
    ]);
    const isPackaged =
      isPathInsideRoot(root, path) &&
      basename(path) === 'gh' &&
      status.isFile() &&
      (status.mode & 0o022n) === 0n;
    if (!isPackaged)
      throw new Error(
        `Vostrel did not run ${path}, because it is not Vostrel’s own copy of GitHub CLI (gh).`,
      );
    const { dev, ino, size, mtimeNs, ctimeNs } = status;
    const identity = [path, dev, ino, size, mtimeNs, ctimeNs].join('\n');
    if (identity !== this.verified) {
      const digest = await this.expectedDigest(root);
      if (!digest || (await getSha256OfFile(path)) !== digest)
        throw new Error('Vostrel’s copy of GitHub CLI (gh) has been modified.');
      this.verified = identity;
    }
    return path;
  }

  private async expectedDigest(root: string): Promise<string | undefined> {
    const text = await readFile(join(root, 'bin', 'github-cli-manifest.json'), 'utf8');
    const { targets }: Manifest = JSON.parse(text);
    return targets[`${process.platform}-${process.arch}`]?.binary_sha256;
  }
}

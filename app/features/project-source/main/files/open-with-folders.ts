import { lstat, mkdtemp, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getErrorMessage } from '../../../../../base/common/message-of';

const OPEN_FILE_TEMP_PREFIX = 'vostrel-open-file-';
const OPEN_FILE_TEMP_MAX_AGE_MS = 24 * 60 * 60 * 1000;

/**
 * Temporary folders for copies of files that are opened in other programs. The folders are kept until the application
 * ends, because these programs may still read the copies.
 */
export class OpenWithFolders {
  private own: string[] = [];
  private readonly sweep: Promise<void>;

  constructor(
    private readonly tempRoot: string,
    private readonly logger: Pick<Console, 'warn'>,
  ) {
    this.sweep = this.sweepStale();
  }

  async create(): Promise<string> {
    const folder = await mkdtemp(join(this.tempRoot, OPEN_FILE_TEMP_PREFIX));
    this.own.push(folder);
    return folder;
  }

  async dispose(): Promise<void> {
    await Promise.all([this.sweep, this.remove(this.own.splice(0))]);
  }

  /**
   * Deletes old folders of earlier runs. Skips folders of other users, because symbolic links in them could make this
   * delete the wrong files.
   */
  private async sweepStale(): Promise<void> {
    const names = await readdir(this.tempRoot).catch((error) => {
      if (error.code !== 'ENOENT') {
        this.logger.warn('[file-preview] failed to inspect Open-with temp directories', {
          tempRoot: this.tempRoot,
          error: getErrorMessage(error),
        });
      }
      return [];
    });
    const folders = names
      .filter((name) => name.startsWith(OPEN_FILE_TEMP_PREFIX))
      .map((name) => join(this.tempRoot, name));
    const oldest = Date.now() - OPEN_FILE_TEMP_MAX_AGE_MS;
    const uid = process.getuid?.() ?? 0;
    const areStale = await Promise.all(
      folders.map(async (folder) => {
        const status = await lstat(folder).catch(() => null);
        return status?.isDirectory() && status.uid === uid && status.mtimeMs <= oldest;
      }),
    );
    await this.remove(folders.filter((_folder, index) => areStale[index]));
  }

  private async remove(folders: readonly string[]): Promise<void> {
    await Promise.all(
      folders.map((directory) =>
        rm(directory, { recursive: true, force: true }).catch((error) => {
          this.logger.warn('[file-preview] failed to remove Open-with temp directory', {
            directory,
            error: getErrorMessage(error),
          });
        }),
      ),
    );
  }
}

/*
 * Runs the functions that open, read, copy and overwrite files and that read links against a real
 * temporary folder tree. Before each test the tree is built anew: a project `shop` with `a.txt` in
 * it and a file `secret` beside it. `roots` keeps the project's identity from that moment, so a
 * test can rename, link, truncate or replace things on disk, before or in the middle of a call,
 * and then check which error message comes back.
 */
import { execFileSync } from 'node:child_process';
import type { FileHandle } from 'node:fs/promises';
import {
  appendFile,
  link,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  stat,
  symlink,
  truncate,
  writeFile,
} from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { createTemporaryFolder } from '../project-fixture';
import { withRevalidatedAllowedProjectDirectory } from './allowed-directory';
import {
  copyOpenedFileToPath,
  openAllowedProjectFile,
  readOpenedFileBytes,
  withAllowedProjectFile,
} from './allowed-file';
import { readAllowedProjectSymlink, readSymlinkFromVerifiedParent } from './allowed-symlink';
import { overwriteOpenedFile } from './overwrite-file';
import { readRealPathAndInode, type TrustedProjectRoot } from './trusted-project-root';

let folder: string;
let project: string;
let file: string;
let roots: TrustedProjectRoot[];

beforeEach(async () => {
  folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  file = join(project, 'a.txt');
  await mkdir(project);
  await writeFile(file, 'project text');
  await writeFile(join(folder, 'secret'), 'secret');
  // The identity is recorded before a test touches the disk, so a folder put at the same path
  // later doesn't match it. Without a root the list stays empty, and then every file is refused.
  const root = readRealPathAndInode(project);
  roots = root ? [root] : [];
});

/**
 * The empty options open the file read-only and without a size limit; the limit of
 * `readOpenedFileBytes` still applies. The handle is closed even if reading throws.
 */
const read = (path: string) =>
  withAllowedProjectFile(path, roots, {}, async (opened) =>
    String(await readOpenedFileBytes(opened)),
  );
/** Moves the project away, and puts another folder in its place. */
async function swapProject(): Promise<void> {
  // The old folder is moved rather than deleted. While it exists its inode number stays in use, so
  // the new folder can't happen to get the same one.
  await rename(project, join(folder, 'moved'));
  await mkdir(project);
  await writeFile(file, 'other text');
}

describe('files of trusted folders', () => {
  it('can be read, even through a linked folder', async () => {
    await symlink(project, join(folder, 'link'));
    expect(await read(join(folder, 'link/../link/a.txt'))).toBe('project text');
    // The root `home/shop` is no textual prefix of `shop/a.txt`, so the first loop of
    // `isDirectoryAllowedByLiveRoot` finds nothing. Only the comparison of real paths accepts the
    // file.
    await symlink(folder, join(folder, 'home'));
    const opened = await openAllowedProjectFile(file, [join(folder, 'home/shop')]);
    await opened.handle.close();
    expect(opened.path).toBe(file);
    // Files whose names begin with “..” are refused, although they are in the project.
    await writeFile(join(project, '..notes'), '');
    await expect(read(join(project, '..notes'))).rejects.toThrow('outside the registered');
  });

  it('are the only files that can be read', async () => {
    await symlink(join(folder, 'secret'), join(project, 'link'));
    // `up/secret` looks as if it were in the project, but its real path is the `secret` beside it.
    // By contrast, `link` is itself the last part of its path, so opening it already fails.
    await symlink(folder, join(project, 'up'));
    // Opening a pipe that has no writer normally blocks, so this case also needs `open` to return
    // before `isFile` can refuse the pipe.
    execFileSync('mkfifo', [join(project, 'pipe')]);
    for (const [path, reason] of [
      [join(project, '../secret'), 'outside the registered project roots'],
      [join(project, 'up/secret'), 'outside the registered project roots'],
      [join(project, 'link'), 'ELOOP'],
      [join(project, 'pipe'), 'Path is not a file'],
      [project, 'Path is not a file'],
      [' ', 'File path is required'],
    ] as const) {
      await expect(read(path), path).rejects.toThrow(reason);
    }
    // The path and the file name are the same as before; only the folder's device and inode
    // numbers tell that this isn't the trusted project.
    await swapProject();
    await expect(read(file)).rejects.toThrow('outside the registered project roots');
  });

  it('are refused if they are replaced during the check', async () => {
    // `isDirectoryAllowedByLiveRoot` spreads the roots, which runs this generator when the file is
    // already open. `b.txt` keeps the old inode, so the new `a.txt` has another one. Both identity
    // checks throw the same error, so it doesn't matter which of them notices.
    function* swapping() {
      execFileSync('sh', ['-c', `mv a.txt b.txt; cp b.txt a.txt`], { cwd: project });
      yield* roots;
    }
    await expect(openAllowedProjectFile(file, swapping())).rejects.toThrow('File changed while');
  });

  it('can’t be read if their size changes meanwhile', async () => {
    const opened = await openAllowedProjectFile(file, roots, { maxBytes: 20 });
    onTestFinished(() => opened.handle.close());
    // The limit of 20 from opening isn't kept with the handle: here 12 bytes exceed the limit of
    // 5. After the append there are 12 + 17 = 29 bytes, more than 20.
    await expect(readOpenedFileBytes(opened, 5)).rejects.toThrow('100 MB preview limit');
    await appendFile(file, ' that grows a lot');
    await expect(readOpenedFileBytes(opened, 20)).rejects.toThrow('100 MB preview limit');
    const shrinking = {
      stat: opened.handle.stat.bind(opened.handle),
      // The first read returns all 29 bytes, and then the file is cut to 3. The next read, at
      // position 29, returns nothing, and the final size of 3 differs from the 29 bytes read.
      read: async (buffer: Buffer, offset: number, length: number, position: number) => {
        const answer = await opened.handle.read(buffer, offset, length, position);
        await truncate(file, 3);
        return answer;
      },
    } as unknown as FileHandle;
    await expect(readOpenedFileBytes({ handle: shrinking })).rejects.toMatchObject({
      code: 'ERR_FILE_PREVIEW_INCOMPLETE_READ',
    });
  });

  it('are copied with the content that they had when they were opened, even if text was appended in the meantime', async () => {
    // `opened.stat` holds the size of 12 bytes from this moment. The copy stops there, so the
    // appended text is left out.
    const opened = await openAllowedProjectFile(file, roots);
    onTestFinished(() => opened.handle.close());
    await appendFile(file, ' and more');
    const copy = join(folder, 'copy');
    await writeFile(copy, 'a long older text than that');
    await copyOpenedFileToPath(opened, copy);
    expect(await readFile(copy, 'utf8')).toBe('project text');

    // A hard link has another path but the same inode, so comparing paths wouldn't notice that
    // source and destination are one file.
    await link(file, join(folder, 'same'));
    await expect(copyOpenedFileToPath(opened, join(folder, 'same'))).rejects.toThrow('over itself');
    await symlink(copy, join(folder, 'link'));
    await expect(copyOpenedFileToPath(opened, join(folder, 'link'))).rejects.toThrow('ELOOP');
    // No temporary save folder remains: the successful copy deletes its own, and the two refused
    // copies fail before one is created.
    expect((await readdir(folder)).sort()).toEqual(['copy', 'link', 'same', 'secret', 'shop']);
  });
});

describe('overwriting a file', () => {
  const overwrite = (path: string, text: string) =>
    withAllowedProjectFile(path, roots, { writable: true }, (opened) =>
      overwriteOpenedFile(opened, text),
    );

  it('replaces a longer or shorter text in the same file', async () => {
    // The result is read through a hard link. If the file were replaced by a new one instead of
    // being written in place, `same` would still show the old text.
    await link(file, join(folder, 'same'));
    for (const text of ['é', 'a text that is longer than the first', '']) {
      await overwrite(file, text);
      expect(await readFile(join(folder, 'same'), 'utf8')).toBe(text);
    }
  });

  it.each([1, 2])('restores the old text if write %i fails', async (failing) => {
    const handle = await open(file, 'r+');
    onTestFinished(() => handle.close());
    let count = 0;
    const sizes: number[] = [];
    // Stands in for a full disk: the chosen write stores at most 2 bytes and then throws, while
    // later writes work, so that the old text can be put back. Other methods run with the real
    // handle as `this`, not the proxy.
    const full = new Proxy(handle, {
      get(target, name) {
        if (name !== 'write') {
          const value = Reflect.get(target, name);
          return typeof value === 'function' ? value.bind(target) : value;
        }
        return async (bytes: Buffer, offset: number, length: number, position: number) => {
          sizes.push((await target.stat()).size);
          count += 1;
          if (count === failing) {
            await target.write(bytes, offset, Math.min(2, length), position);
            throw Object.assign(new Error('No space left'), { code: 'ENOSPC' });
          }
          return target.write(bytes, offset, length, position);
        };
      },
    });
    const text = 'a text that needs more room';
    await expect(overwriteOpenedFile({ handle: full }, text)).rejects.toThrow('No space left');
    expect(await readFile(file, 'utf8')).toBe('project text');
    // The size is noted before each write, including those that restore the text. It never drops
    // below the original 12 bytes, so the file isn't emptied first.
    expect(Math.min(...sizes)).toBe('project text'.length);
  });
});

describe("a project's folder", () => {
  it('is accepted only if the folder itself is trusted, and not just a folder above it', async () => {
    await mkdir(join(project, 'src'));
    const enter = (path: string) =>
      withRevalidatedAllowedProjectDirectory(
        path,
        roots,
        async ({ matchingRoots }) => matchingRoots,
      );
    expect(await enter(project)).toEqual(roots);
    // `src` lies inside a trusted root, which is enough for reading files but not here, where the
    // folder has to be a root itself.
    await expect(enter(join(project, 'src'))).rejects.toThrow('Project path is not registered');
    await expect(enter(file)).rejects.toThrow('not a directory');
  });

  it('running an operation in the folder fails if the folder is replaced in the meantime', async () => {
    const run = (operation: () => Promise<unknown>) =>
      withRevalidatedAllowedProjectDirectory(project, roots, operation);
    await expect(run(async () => 'done')).resolves.toBe('done');
    await expect(run(() => Promise.reject(new Error('its own')))).rejects.toThrow('its own');
    // The order matters: this run leaves another folder at the project's path, so the next one is
    // refused before its operation can count.
    await expect(run(swapProject)).rejects.toThrow('changed while the operation was running');
    await expect(run(async () => 'done')).rejects.toThrow('Project path is not registered');
  });
});

describe('symbolic links', () => {
  const readLink = (path: string) => readAllowedProjectSymlink(path, roots);

  it('are read without being followed', async () => {
    // The byte 0xff isn't valid UTF-8 and would be lost if the target were decoded as such. The
    // leading hyphen checks that the name isn't taken for an option of `readlink`.
    await symlink(Buffer.from([0x2f, 0xff]), join(project, '-link'));
    const { path, target } = await readLink(join(project, '-link'));
    expect(path).toBe(join(project, '-link'));
    expect([...target]).toEqual([0x2f, 0xff]);
    await expect(readLink(file)).rejects.toThrow('Path is not a symbolic link');
    await symlink('x', join(folder, 'outside'));
    await expect(readLink(join(folder, 'outside'))).rejects.toThrow('outside the registered');
  });

  it('are not read if the parent folder was replaced after the access check', async () => {
    // Passes the old folder's identity directly to the inner function, because
    // `readAllowedProjectSymlink` would look up the current one. The new folder has a link of the
    // requested name, so only the identity can give the swap away.
    const authorised = await stat(project);
    await swapProject();
    await symlink('/etc/passwd', join(project, 'link'));
    await expect(readSymlinkFromVerifiedParent(project, 'link', authorised)).rejects.toThrow(
      'Symbolic link changed while it was being authorized',
    );
  });
});

import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';

/** Simulated macOS tools. They work with bundles of plain files whose Info.plist has one line for each value. */
const TOOLS: Record<string, string> = {
  ditto: 'tar -xf "$3" -C "$4"',
  plutil: 'sed -n "s/^$2=//p" "$6"',
  codesign: `for last; do :; done
    signer="$(cat "$last/Contents/signer")" || exit 1
    case "$*" in
      "-d "*) echo "designated => signed by $signer" ;;
      *-R=*) [ "$2" = "-R=signed by $signer" ] ;;
      *) [ "$signer" != nobody ] ;;
    esac`,
  xattr: 'exit 0',
  open: 'cp "$1/Contents/Info.plist" "$(dirname "$0")/../opened"',
};

export interface BundleFacts {
  version: string;
  id?: string;
  executable?: string;
  signer?: string;
}

export const APPLICATION_ID = 'app.vostrel.desktop';

/** A folder with an installed application, and the simulated tools that replace it. */
export class MacFolder {
  readonly installed: string;
  readonly toolFolders: string;

  private constructor(readonly folder: string) {
    this.installed = join(folder, 'Applications', 'Vostrel.app');
    this.toolFolders = `${join(folder, 'tools')}:${process.env.PATH}`;
  }

  static async create(): Promise<MacFolder> {
    // Uses a folder name with characters that have a special meaning in a shell.
    const mac = new MacFolder(await mkdtemp(join(tmpdir(), `mac "a'b $(exit 1) \`x\` `)));
    await mkdir(join(mac.folder, 'tools'));
    for (const [name, script] of Object.entries(TOOLS)) await mac.addTool(name, script);
    await mac.makeBundle(mac.installed, { version: '1.2.0' });
    return mac;
  }

  addTool = (name: string, script: string) =>
    writeFile(join(this.folder, 'tools', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });

  /** Creates an archive that contains an application, and returns its path. */
  async archive(facts: BundleFacts): Promise<string> {
    const folder = await mkdtemp(join(this.folder, 'archive-'));
    await this.makeBundle(join(folder, 'dist', 'Vostrel.app'), facts);
    const path = join(folder, 'Vostrel.zip');
    execFileSync('tar', ['-cf', path, '-C', folder, 'dist']);
    return path;
  }

  /** Returns the version of the installed application, or null if there is none. */
  version = async (): Promise<string | null> =>
    versionIn(await readFile(join(this.installed, 'Contents/Info.plist'), 'utf8').catch(() => ''));

  /** Returns the version of the application that was opened last, or null if there is none. */
  opened = async (): Promise<string | null> =>
    versionIn(await readFile(join(this.folder, 'opened'), 'utf8').catch(() => ''));

  applications = () => readdir(join(this.folder, 'Applications'));
  remove = () => removeFolderWithRetries(this.folder);

  private async makeBundle(path: string, facts: BundleFacts): Promise<void> {
    const { version, id = APPLICATION_ID, executable = 'Vostrel', signer = 'us' } = facts;
    await mkdir(join(path, 'Contents', 'MacOS'), { recursive: true });
    const values = {
      CFBundleIdentifier: id,
      CFBundleShortVersionString: version,
      CFBundleExecutable: executable,
    };
    const lines = Object.entries(values).map(([name, value]) => `${name}=${value}\n`);
    await writeFile(join(path, 'Contents', 'Info.plist'), lines.join(''));
    await writeFile(join(path, 'Contents', 'signer'), signer);
    await writeFile(join(path, 'Contents', 'MacOS', 'Vostrel'), '');
  }
}

const versionIn = (plist: string) => /^CFBundleShortVersionString=(.*)$/m.exec(plist)?.[1] ?? null;

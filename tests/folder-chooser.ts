import { readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { eventually } from './eventually';

const PROGRAM = `#!/bin/sh
for word; do case "$word" in --title=*) printf '%s' "\${word#--title=}" > "$HOME/title.new";; esac; done
mv "$HOME/title.new" "$HOME/title"
while [ ! -f "$HOME/choice" ]; do sleep 0.02; done
choice=$(cat "$HOME/choice")
rm "$HOME/choice"
[ -n "$choice" ] && printf '%s\\n' "$choice"
`;

/** Plays the system's folder dialog and the user in front of it. The application needs a display. */
export class FolderChooser {
  private constructor(private readonly home: string) {}

  static async install(home: string): Promise<FolderChooser> {
    await writeFile(join(home, 'programs', 'zenity'), PROGRAM, { mode: 0o755 });
    return new FolderChooser(home);
  }

  /** The title of the dialog that has opened. */
  async opened(): Promise<string> {
    const file = join(this.home, 'title');
    const title = await eventually(() => readFile(file, 'utf8'));
    await rm(file);
    return title;
  }

  /** Nothing for a dialog that is closed. */
  async choose(folder = ''): Promise<void> {
    await writeFile(join(this.home, 'choice.new'), folder);
    await rename(join(this.home, 'choice.new'), join(this.home, 'choice'));
  }
}

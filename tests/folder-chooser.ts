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

/** Simulates the system's folder picker and the user who answers it. Only works if the application has a display. */
export class FolderChooser {
  private constructor(private readonly home: string) {}

  static async install(home: string): Promise<FolderChooser> {
    await writeFile(join(home, 'programs', 'zenity'), PROGRAM, { mode: 0o755 });
    return new FolderChooser(home);
  }

  /** Waits until a dialog has opened, and returns its title. */
  async opened(): Promise<string> {
    const file = join(this.home, 'title');
    const title = await eventually(() => readFile(file, 'utf8'));
    await rm(file);
    return title;
  }

  /** Selects a folder in the dialog. Without one, cancels the dialog. */
  async choose(folder = ''): Promise<void> {
    await writeFile(join(this.home, 'choice.new'), folder);
    await rename(join(this.home, 'choice.new'), join(this.home, 'choice'));
  }
}

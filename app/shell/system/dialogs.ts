import { basename } from 'node:path';
import { runProgram } from '../../../base/node/run-program';
import type { ShellDialogs } from '../system';
import { type DialogProgram, kdialog, osascript, zenity } from './dialog-programs';
import { hasDisplay } from './has-display';

/** Returns the programs that can show dialogs on this system, in the order of preference. */
const programs = (): DialogProgram[] =>
  process.platform === 'darwin' ? [osascript] : [zenity, kdialog];
const NO_PROGRAM =
  'Vostrel needs zenity or kdialog to show dialogs. Install one of them, then try again.';
const NO_DISPLAY = 'The dialog can’t be shown because no display was found.';

interface Answer {
  code: number;
  text: string;
}

/** Shows a dialog with this program. Returns null if the program is not installed. */
async function ask(program: DialogProgram, parameters: string[]): Promise<Answer | null> {
  // Makes sure that the dialog closes when the application exits.
  const abortController = new AbortController();
  const close = () => abortController.abort();
  process.once('exit', close);
  const { code, stdout, stderr, reason } = await runProgram(program.name, parameters, {
    timeoutMs: null,
    signal: abortController.signal,
  });
  process.off('exit', close);
  if (reason === 'ENOENT') return null;
  if (/cannot open display|could not connect to display/i.test(stderr)) throw new Error(NO_DISPLAY);
  if (code === null || (code !== 0 && program.isFailure?.(stderr))) {
    throw new Error(`${program.name} could not show the dialog (${reason ?? stderr.trim()}).`);
  }
  return { code, text: stdout.toString().replace(/\n$/, '') };
}

async function show(getParameters: (program: DialogProgram) => string[]) {
  if (!hasDisplay()) throw new Error(NO_DISPLAY);
  for (const program of programs()) {
    const result = await ask(program, getParameters(program));
    if (result) return { program, ...result };
  }
  throw new Error(NO_PROGRAM);
}

/** Removes the slash at the end, which macOS adds to the paths of folders. */
const withoutSlash = (path: string) => path.replace(/(?!^)\/$/, '');

const chosenPath = ({ code, text }: Answer) =>
  code === 0 && text !== '' ? withoutSlash(text) : null;

/**
 * Removes `.git` from the end of a path. Dialogs autocomplete typed paths, and add `.git` if it is a repository's only
 * matching folder.
 */
const withoutGitFolder = (path: string) => path.replace(/(?!^)\/\.git$/, '');

/** Creates the dialogs. Each one is shown by a program such as zenity or kdialog. */
export function createDialogService(): ShellDialogs {
  return {
    async chooseFolder(options) {
      const path = chosenPath(await show((program) => program.folder(options)));
      return path && withoutGitFolder(path);
    },

    async chooseFiles(options) {
      const { program, ...answer } = await show((candidate) => candidate.files(options));
      const text = chosenPath(answer);
      if (text === null) return [];
      return options.allowsSeveral ? program.chosenFiles(text).map(withoutSlash) : [text];
    },

    chooseSaveFile: async (options) => {
      // Uses only the file's name, because the suggestion must not contain a path to another folder.
      const suggestedName = basename(options.suggestedName);
      return chosenPath(await show((program) => program.saveFile({ ...options, suggestedName })));
    },

    async showMessage(options) {
      const { program, code, text } = await show((candidate) => candidate.message(options));
      const buttonIndex = program.chosenButton(options, code, text);
      return buttonIndex >= 0 && buttonIndex < options.buttons.length
        ? buttonIndex
        : options.cancelButton;
    },
  };
}

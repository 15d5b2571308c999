import { execFile } from 'node:child_process';
import { basename } from 'node:path';
import type { ShellDialogs } from '../system';
import { type ChooserProgram, kdialog, zenity } from './chooser-programs';

/** The system's choosers, best first. */
const PROGRAMS: ChooserProgram[] = [zenity, kdialog];
const NO_PROGRAM =
  'No program that shows dialogs was found. Install zenity (or kdialog), then try again.';
const NO_DISPLAY = 'There is no display to show a dialog on.';

interface Answer {
  code: number;
  text: string;
}

/** Null when the program is not installed. */
function ask(program: string, parameters: string[]): Promise<Answer | null> {
  return new Promise((resolve, reject) => {
    const child = execFile(program, parameters, (error, stdout, stderr) => {
      process.off('exit', close);
      const { code = 0, signal } = (error ?? {}) as { code?: number | string; signal?: string };
      if (code === 'ENOENT') resolve(null);
      else if (/cannot open display|could not connect to display/i.test(stderr)) {
        reject(new Error(NO_DISPLAY));
      } else if (typeof code === 'string' || signal) {
        reject(new Error(`The dialog of ${program} ended early (${signal ?? code}).`));
      } else resolve({ code, text: stdout.replace(/\n$/, '') });
    });
    // A question that nobody hears the answer of must not stay on the screen.
    const close = () => child.kill();
    process.once('exit', close);
  });
}

async function show(parametersOf: (program: ChooserProgram) => string[]) {
  if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) throw new Error(NO_DISPLAY);
  for (const program of PROGRAMS) {
    const answer = await ask(program.name, parametersOf(program));
    if (answer) return { program, ...answer };
  }
  throw new Error(NO_PROGRAM);
}

const chosenPath = ({ code, text }: Answer) => (code === 0 && text !== '' ? text : null);

export function createDialogs(): ShellDialogs {
  return {
    chooseFolder: async (options) => chosenPath(await show((program) => program.folder(options))),

    chooseSaveFile: async (options) => {
      // A proposed name must not choose another folder.
      const suggestedName = basename(options.suggestedName);
      return chosenPath(await show((program) => program.saveFile({ ...options, suggestedName })));
    },

    async showMessage(options) {
      const { program, code, text } = await show((candidate) => candidate.message(options));
      const answer = program.chosenButton(options, code, text);
      return answer >= 0 && answer < options.buttons.length ? answer : options.cancelButton;
    },
  };
}

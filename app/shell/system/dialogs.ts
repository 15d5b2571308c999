import { basename } from 'node:path';
import { runProgram } from '../../../base/node/run-program';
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
async function ask(program: string, parameters: string[]): Promise<Answer | null> {
  // A question that nobody hears the answer of must not stay on the screen.
  const ending = new AbortController();
  const close = () => ending.abort();
  process.once('exit', close);
  const result = await runProgram(program, parameters, { timeoutMs: null, signal: ending.signal });
  process.off('exit', close);
  const { code, stdout, stderr, reason } = result;
  if (reason === 'ENOENT') return null;
  if (/cannot open display|could not connect to display/i.test(stderr)) throw new Error(NO_DISPLAY);
  if (code === null) throw new Error(`The dialog of ${program} ended early (${reason}).`);
  return { code, text: stdout.toString().replace(/\n$/, '') };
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

    async chooseFiles(options) {
      const { program, ...answer } = await show((candidate) => candidate.files(options));
      const text = chosenPath(answer);
      if (text === null) return [];
      return options.allowsSeveral ? program.chosenFiles(text) : [text];
    },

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

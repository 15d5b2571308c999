import { homedir } from 'node:os';
import { join } from 'node:path';
import type {
  FileDialogOptions,
  FolderDialogOptions,
  MessageBoxOptions,
  SaveDialogOptions,
} from '../system';

/** How a program is told what to show, and what its answer means. */
export interface ChooserProgram {
  name: string;
  folder(options: FolderDialogOptions): string[];
  files(options: FileDialogOptions): string[];
  /** Several files in one answer. */
  chosenFiles(output: string): string[];
  saveFile(options: SaveDialogOptions): string[];
  message(options: MessageBoxOptions): string[];
  /** The button's number, or -1 when the box was closed without a choice. */
  chosenButton(options: MessageBoxOptions, exitCode: number, output: string): number;
}

const wholeText = ({ message, detail }: MessageBoxOptions) =>
  detail ? `${message}\n\n${detail}` : message;

/** The button that the dialog's own "OK" stands for. */
const mainButton = ({ buttons, cancelButton }: MessageBoxOptions) =>
  buttons.findIndex((_, index) => index !== cancelButton);

/** Stands in no path, so that any file name survives. */
const BETWEEN_FILES = '//';

/** An underscore in a label would mark the next letter as its shortcut. */
const label = (text = '') => text.replaceAll('_', '__');

export const zenity: ChooserProgram = {
  name: 'zenity',
  folder: ({ title }) => [
    '--file-selection',
    '--directory',
    `--title=${title}`,
    // The end says that the folder itself is shown, not its parent.
    `--filename=${homedir()}/`,
  ],
  files: ({ title, allowsSeveral }) => [
    '--file-selection',
    `--title=${title}`,
    `--filename=${homedir()}/`,
    ...(allowsSeveral ? ['--multiple', `--separator=${BETWEEN_FILES}`] : []),
  ],
  chosenFiles: (output) => output.split(BETWEEN_FILES),
  saveFile: ({ title, suggestedName }) => [
    '--file-selection',
    '--save',
    '--confirm-overwrite',
    `--title=${title}`,
    `--filename=${join(homedir(), suggestedName)}`,
  ],
  message(options) {
    const { title, buttons, cancelButton, defaultButton } = options;
    const main = mainButton(options);
    const others = buttons.filter((_, index) => index !== main && index !== cancelButton);
    return [
      '--question',
      // The text may be a command that somebody must see as it is.
      '--no-markup',
      '--width=480',
      `--title=${title}`,
      `--text=${wholeText(options)}`,
      `--ok-label=${label(buttons[main])}`,
      `--cancel-label=${label(buttons[cancelButton])}`,
      ...others.map((text) => `--extra-button=${text}`),
      ...(defaultButton === cancelButton ? ['--default-cancel'] : []),
    ];
  },
  chosenButton(options, exitCode, output) {
    if (exitCode === 0) return mainButton(options);
    return output === '' ? -1 : options.buttons.indexOf(output);
  },
};

/** Its texts are read as HTML when they look like it. */
const asHtml = (text: string) =>
  `<qt>${text.replace(/[&<>]/g, (char) => `&#${char.charCodeAt(0)};`).replaceAll('\n', '<br/>')}</qt>`;

export const kdialog: ChooserProgram = {
  name: 'kdialog',
  folder: ({ title }) => ['--title', title, '--getexistingdirectory', homedir()],
  files: ({ title, allowsSeveral }) => [
    '--title',
    title,
    ...(allowsSeveral ? ['--multiple', '--separate-output'] : []),
    '--getopenfilename',
    homedir(),
  ],
  chosenFiles: (output) => output.split('\n'),
  saveFile: ({ title, suggestedName }) => [
    '--title',
    title,
    '--getsavefilename',
    join(homedir(), suggestedName),
  ],
  // Its question boxes always propose "Yes"; a list can propose any answer.
  message: (options) => [
    '--title',
    options.title,
    '--menu',
    asHtml(wholeText(options)),
    ...options.buttons.flatMap((text, index) => [String(index), text]),
    '--default',
    options.buttons[options.defaultButton] ?? '',
  ],
  chosenButton: (_options, exitCode, output) =>
    exitCode === 0 && /^\d+$/.test(output) ? Number(output) : -1,
};

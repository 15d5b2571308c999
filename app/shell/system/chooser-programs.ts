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
  /** For one that ends with an error also when its user cancels: whether this was another. */
  isFailure?(complaint: string): boolean;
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

/** What is shown comes as arguments, never as a part of the script. */
const script = (...lines: string[]) => [
  '-e',
  // Else the dialog may open behind the window.
  ['on run argv', 'try', 'tell me to activate', 'end try', ...lines, 'end run'].join('\n'),
];

/** That of macOS. */
export const osascript: ChooserProgram = {
  name: 'osascript',
  isFailure: (complaint) => !/\(-128\)$/m.test(complaint),
  folder: ({ title }) => [
    ...script('return POSIX path of (choose folder with prompt (item 1 of argv))'),
    title,
  ],
  files: ({ title, allowsSeveral }) => [
    ...script(
      'set theFiles to choose file with prompt (item 1 of argv) ' +
        `multiple selections allowed ${allowsSeveral} invisibles false`,
      'set thePaths to {}',
      'repeat with theFile in (theFiles as list)',
      'set end of thePaths to POSIX path of theFile',
      'end repeat',
      `set AppleScript's text item delimiters to "${BETWEEN_FILES}"`,
      'return thePaths as text',
    ),
    title,
  ],
  // An application is a folder: there, the slash at its end comes before those between.
  chosenFiles: (output) => output.split(/\/\/(?=\/[^/])/),
  saveFile: ({ title, suggestedName }) => [
    ...script(
      'set theFile to choose file name with prompt (item 1 of argv) default name (item 2 of argv)',
      'return POSIX path of theFile',
    ),
    title,
    suggestedName,
  ],
  message(options) {
    const { kind, title, buttons, defaultButton, cancelButton } = options;
    return [
      ...script(
        'set theButtons to items 5 thru -1 of argv',
        'set theAnswer to display dialog (item 2 of argv) with title (item 1 of argv) ' +
          'buttons theButtons default button (item 3 of argv) cancel button (item 4 of argv) ' +
          `with icon ${kind === 'warning' ? 'caution' : 'note'}`,
        'return button returned of theAnswer',
      ),
      title,
      wholeText(options),
      buttons[defaultButton] ?? '',
      buttons[cancelButton] ?? '',
      // The first stands on the right there.
      ...buttons.toReversed(),
    ];
  },
  chosenButton: ({ buttons }, exitCode, output) => (exitCode === 0 ? buttons.indexOf(output) : -1),
};

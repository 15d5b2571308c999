import { homedir } from 'node:os';
import { join } from 'node:path';
import type {
  FileDialogOptions,
  FolderDialogOptions,
  MessageBoxOptions,
  SaveDialogOptions,
} from '../system';

/** A program that shows dialogs: builds its command-line arguments and interprets its output. */
export interface DialogProgram {
  name: string;
  /**
   * Returns whether the program's error output reports a real failure. Only needed for programs that also exit with an
   * error code when the user cancels the dialog.
   */
  isFailure?(complaint: string): boolean;
  folder(options: FolderDialogOptions): string[];
  files(options: FileDialogOptions): string[];
  /** Splits the output into the paths of the chosen files. */
  chosenFiles(output: string): string[];
  saveFile(options: SaveDialogOptions): string[];
  message(options: MessageBoxOptions): string[];
  /** Returns the index of the clicked button, or -1 if the dialog was closed without a choice. */
  chosenButton(options: MessageBoxOptions, exitCode: number, output: string): number;
}

const wholeText = ({ message, detail }: MessageBoxOptions) =>
  detail ? `${message}\n\n${detail}` : message;

const mainButton = ({ buttons, cancelButton }: MessageBoxOptions) =>
  buttons.findIndex((_, index) => index !== cancelButton);

/** The separator between the chosen files. It works with any file name, because no path contains it. */
const FILE_SEPARATOR = '//';

/** Escapes underscores, which would otherwise mark the next letter as the button's keyboard shortcut. */
const escapeLabel = (text = '') => text.replaceAll('_', '__');

export const zenity: DialogProgram = {
  name: 'zenity',
  folder: ({ title }) => [
    '--file-selection',
    '--directory',
    `--title=${title}`,
    // Ends the path with a slash, so that the dialog shows the content of this folder instead of its parent.
    `--filename=${homedir()}/`,
  ],
  files: ({ title, allowsSeveral }) => [
    '--file-selection',
    `--title=${title}`,
    `--filename=${homedir()}/`,
    ...(allowsSeveral ? ['--multiple', `--separator=${FILE_SEPARATOR}`] : []),
  ],
  chosenFiles: (output) => output.split(FILE_SEPARATOR),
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
    const otherButtons = buttons.filter((_, index) => index !== main && index !== cancelButton);
    return [
      '--question',
      // Turns off markup, because the text may be a command, which the user must see exactly as it is.
      '--no-markup',
      '--width=480',
      `--title=${title}`,
      `--text=${wholeText(options)}`,
      `--ok-label=${escapeLabel(buttons[main])}`,
      `--cancel-label=${escapeLabel(buttons[cancelButton])}`,
      ...otherButtons.map((text) => `--extra-button=${text}`),
      ...(defaultButton === cancelButton ? ['--default-cancel'] : []),
    ];
  },
  chosenButton(options, exitCode, output) {
    if (exitCode === 0) return mainButton(options);
    return output === '' ? -1 : options.buttons.indexOf(output);
  },
};

/** Escapes a text as HTML, because kdialog interprets texts that look like HTML. */
const asHtml = (text: string) =>
  `<qt>${text.replace(/[&<>]/g, (char) => `&#${char.charCodeAt(0)};`).replaceAll('\n', '<br/>')}</qt>`;

export const kdialog: DialogProgram = {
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
  // kdialog's question dialogs always preselect "Yes". Shows the buttons as a list instead, so that any of them can be
  // the default.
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

/**
 * Returns the arguments that run an AppleScript. Texts that the script shows in a dialog must follow as separate
 * arguments, because they could be executed as code if they were part of the script.
 */
const scriptArguments = (...lines: string[]) => [
  '-e',
  // Brings the dialog to the front with `activate`. Otherwise, it may open behind the window.
  ['on run argv', 'try', 'tell me to activate', 'end try', ...lines, 'end run'].join('\n'),
];

/** The program that macOS uses to run AppleScript. */
export const osascript: DialogProgram = {
  name: 'osascript',
  isFailure: (complaint) => !/\(-128\)$/m.test(complaint),
  folder: ({ title }) => [
    ...scriptArguments('return POSIX path of (choose folder with prompt (item 1 of argv))'),
    title,
  ],
  files: ({ title, allowsSeveral }) => [
    ...scriptArguments(
      'set theFiles to choose file with prompt (item 1 of argv) ' +
        `multiple selections allowed ${allowsSeveral} invisibles false`,
      'set thePaths to {}',
      'repeat with theFile in (theFiles as list)',
      'set end of thePaths to POSIX path of theFile',
      'end repeat',
      `set AppleScript's text item delimiters to "${FILE_SEPARATOR}"`,
      'return thePaths as text',
    ),
    title,
  ],
  chosenFiles: (output) => output.split(/\/\/(?=\/[^/])/),
  saveFile: ({ title, suggestedName }) => [
    ...scriptArguments(
      'set theFile to choose file name with prompt (item 1 of argv) default name (item 2 of argv)',
      'return POSIX path of theFile',
    ),
    title,
    suggestedName,
  ],
  message(options) {
    const { kind, title, buttons, defaultButton, cancelButton } = options;
    return [
      ...scriptArguments(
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
      // Reverses the buttons, because macOS shows the first one on the right.
      ...buttons.toReversed(),
    ];
  },
  chosenButton: ({ buttons }, exitCode, output) => (exitCode === 0 ? buttons.indexOf(output) : -1),
};

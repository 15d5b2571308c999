import {
  formatCharacterCode,
  showInvisibleCharacters,
} from '../../../../../base/common/invisible-characters';
import { type ConfiguredProgram, findProgramsRunByGitSettings } from '../../../../../base/node/git';
import type { CheckoutServices } from './checkout-services';
import type { ProjectOrigins } from './project-origins';

/** The number of programs to show. More would push the dialog's buttons off the screen. */
const MOST_SHOWN = 6;
const LONGEST_START = 300;
const LONGEST_END = 100;

/** Makes line breaks and invisible characters visible, so that a setting can't imitate the dialog's own text. */
const onOneLine = (text: string) =>
  showInvisibleCharacters(text).replace(/[\n\t]/g, formatCharacterCode);

function describe({ key, value, file }: ConfiguredProgram): string {
  const text = `${key} = ${value}`;
  const left = text.length - LONGEST_START - LONGEST_END;
  if (left <= 0) return onOneLine(text);
  const [start, end] = [text.slice(0, LONGEST_START), text.slice(-LONGEST_END)];
  return `${onOneLine(start)}\n[${left} more characters in ${onOneLine(file)}]\n${onOneLine(end)}`;
}

function listOf(programs: readonly ConfiguredProgram[]): string[] {
  const lines = [...new Set(programs.map(describe))];
  const left = lines.length - MOST_SHOWN;
  return left <= 0 ? lines : [...lines.slice(0, MOST_SHOWN), `[${left} more programs]`];
}

/**
 * Asks the user whether git may run in a folder whose settings make git start other programs. Must be called before any
 * other git command runs there. Returns true without asking if the settings name no programs, if the folder is a
 * project already, or if the user has allowed the same programs before.
 */
export async function mayLookInto(
  folder: string,
  services: CheckoutServices,
  origins: ProjectOrigins,
): Promise<boolean> {
  const { credentialHelper, dialogs, getMainWindow, roots } = services;
  const all = await findProgramsRunByGitSettings(folder);
  const programs = all.filter(({ value }) => value !== credentialHelper);
  if (programs.length === 0 || origins.areAllowed(folder, programs)) return true;
  await roots.areKnown();
  if (await roots.authorize(folder)) return true;
  const button = await dialogs.showMessage(
    {
      kind: 'warning',
      title: 'Allow programs of this folder',
      message: 'Allow this folder to run programs?',
      detail: [
        `Folder: ${onOneLine(folder)}`,
        '',
        'Its Git settings start what is listed below as soon as the folder is opened.',
        'Such programs can read, change and delete all your files.',
        'If you don’t know who made this folder, choose Cancel.',
        '',
        ...listOf(programs).flatMap((text) => [text, '']),
      ]
        .join('\n')
        .trimEnd(),
      buttons: ['Allow and open', 'Cancel'],
      defaultButton: 1,
      cancelButton: 1,
    },
    getMainWindow() ?? undefined,
  );
  if (button !== 0) return false;
  origins.allow(folder, programs);
  // Checks the settings once more, because they may have changed while the dialog was open.
  return mayLookInto(folder, services, origins);
}

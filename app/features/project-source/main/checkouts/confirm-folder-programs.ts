import {
  formatCharacterCode,
  showInvisibleCharacters,
} from '../../../../../base/common/invisible-characters';
import { type ConfiguredProgram, findProgramsRunByGitSettings } from '../../../../../base/node/git';
import type { CheckoutServices } from './checkout-services';
import type { ProjectOrigins } from './project-origins';

/** The number of programs to show. More would push the dialog's buttons off the screen. */
const MAX_SHOWN_PROGRAMS = 6;
/** In a long setting, only the first `MAX_START_LENGTH` and the last `MAX_END_LENGTH` characters are shown. */
const MAX_START_LENGTH = 300;
const MAX_END_LENGTH = 100;

/** Makes line breaks and invisible characters visible, so that a setting can't imitate the dialog's own text. */
const escapeLineBreaks = (text: string) =>
  showInvisibleCharacters(text).replace(/[\n\t]/g, formatCharacterCode);

function describeProgram({ key, value, file }: ConfiguredProgram): string {
  const text = `${key} = ${value}`;
  const hiddenCharacterCount = text.length - MAX_START_LENGTH - MAX_END_LENGTH;
  if (hiddenCharacterCount <= 0) return escapeLineBreaks(text);
  const startOfSetting = escapeLineBreaks(text.slice(0, MAX_START_LENGTH));
  const endOfSetting = escapeLineBreaks(text.slice(-MAX_END_LENGTH));
  return `${startOfSetting}\n[${hiddenCharacterCount} more characters in ${escapeLineBreaks(file)}]\n${endOfSetting}`;
}

function describePrograms(programs: readonly ConfiguredProgram[]): string[] {
  const descriptions = [...new Set(programs.map(describeProgram))];
  const hiddenCount = descriptions.length - MAX_SHOWN_PROGRAMS;
  if (hiddenCount <= 0) return descriptions;
  return [...descriptions.slice(0, MAX_SHOWN_PROGRAMS), `[${hiddenCount} more programs]`];
}

/**
 * Asks the user whether git may run in a folder whose settings make git start other programs. Must be called before any
 * other git command runs there. Returns true without asking if the settings name no programs, if the folder is a
 * project already, or if the user has allowed the same programs before.
 */
export async function askIfGitMayStartPrograms(
  folder: string,
  services: CheckoutServices,
  origins: ProjectOrigins,
): Promise<boolean> {
  const { credentialHelper, dialogs, getMainWindow, roots } = services;
  const configuredPrograms = await findProgramsRunByGitSettings(folder);
  const programs = configuredPrograms.filter(({ value }) => value !== credentialHelper);
  if (programs.length === 0 || origins.areAllowed(folder, programs)) return true;
  await roots.waitUntilLoaded();
  if (await roots.authorize(folder)) return true;
  const button = await dialogs.showMessage(
    {
      kind: 'warning',
      title: 'Allow Git settings to start programs',
      message: 'Allow this folder’s Git settings to start programs?',
      detail: [
        `Folder: ${escapeLineBreaks(folder)}`,
        '',
        'The folder’s Git settings start the programs below when the folder is opened.',
        'These programs can read, change and delete all your files.',
        'If you don’t know who created this folder, choose Cancel.',
        '',
        ...describePrograms(programs).flatMap((description) => [description, '']),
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
  return askIfGitMayStartPrograms(folder, services, origins);
}

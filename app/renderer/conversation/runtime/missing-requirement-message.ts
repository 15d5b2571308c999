import type { MissingRequirement } from '../../../shared/channels/backend';
import { SERVICE_UNREACHABLE } from '../../../shared/user-messages';

/** Two messages for each requirement: one if it has failed, and one if it only takes longer than usual. */
const SENTENCES: Record<MissingRequirement['name'], [failed: string, late: string]> = {
  application: [
    'Vostrel can’t get this computer ready for agents.',
    'Getting this computer ready for agents takes longer than usual.',
  ],
  runtime: [
    'The program that runs your agents doesn’t start.',
    'The program that runs your agents takes longer than usual to start.',
  ],
  folders: [
    'Vostrel can’t find out which folders your projects have on this computer.',
    'Finding your projects’ folders on this computer takes longer than usual.',
  ],
  'cloud-service': [SERVICE_UNREACHABLE, 'The cloud service takes longer than usual to answer.'],
  'host-operations': [
    'Agents can’t change files on this computer yet.',
    'It takes longer than usual until agents can change files on this computer.',
  ],
};

/** Tells which requirement is missing and why, and that Vostrel keeps trying. */
export function describeMissingRequirement({
  name,
  hasFailed,
  reason,
}: MissingRequirement): string {
  let [failed, late] = SENTENCES[name];
  // The default message blames the internet connection, which can contradict the given reason.
  if (name === 'cloud-service' && reason) failed = 'The cloud service cannot be reached.';
  const why = reason?.replace(/[^.!?]$/, '$&.');
  return [hasFailed ? failed : late, why, 'Vostrel keeps trying.'].filter(Boolean).join(' ');
}

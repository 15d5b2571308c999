/*
 * Builds the message about a requirement for running agents that isn't met, from a sentence about
 * the requirement, the reason if there is one, and a promise to keep trying. The first sentence
 * depends on whether the requirement has failed or is only late.
 */
import type { MissingRequirement } from '../../../shared/channels/backend';
import { SERVICE_UNREACHABLE } from '../../../shared/user-messages';

/**
 * The record type forces an entry for each requirement name, so a new name doesn't compile without
 * its two sentences.
 */
const SENTENCES: Record<MissingRequirement['name'], [failed: string, late: string]> = {
  application: [
    'Vostrel can’t set up this computer to run agents.',
    'Setting up this computer to run agents is taking longer than usual.',
  ],
  runtime: [
    'The program that runs your agents didn’t start.',
    'The program that runs your agents is taking longer than usual to start.',
  ],
  folders: [
    'Vostrel can’t load the list of your project folders.',
    'Loading the list of your project folders is taking longer than usual.',
  ],
  'cloud-service': [
    SERVICE_UNREACHABLE,
    'The cloud service is taking longer than usual to respond.',
  ],
  'host-operations': [
    'Vostrel can’t give agents access to files on this computer.',
    'Giving agents access to files on this computer is taking longer than usual.',
  ],
};

export function describeMissingRequirement({
  name,
  hasFailed,
  reason,
}: MissingRequirement): string {
  let [failed, late] = SENTENCES[name];
  // Replaces the default message, which blames the internet connection, if a specific reason is known.
  if (name === 'cloud-service' && reason) failed = 'The cloud service cannot be reached.';
  // Adds a full stop unless the reason already ends with punctuation: "error ELOOP" becomes "error
  // ELOOP.", while "Not now." stays as it is. A null or empty reason is dropped by the filter
  // below, so it leaves no double space.
  const explanation = reason?.replace(/[^.!?]$/, '$&.');
  return [hasFailed ? failed : late, explanation, 'Vostrel will keep trying.']
    .filter(Boolean)
    .join(' ');
}

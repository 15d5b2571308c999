import type { AutoAvailability } from './auto-requests';

/** The id of the only classifier that this window supports for choosing models automatically. */
export const CLASSIFIER = 'jev';

/**
 * The result of checking whether the service can choose models for this account: its response, "off" if the account
 * doesn't have this feature, or an error. Null until the first check is finished.
 */
export type AutoAvailabilityCheck = { answer: AutoAvailability | 'off' } | { error: Error } | null;

interface AutomaticModelSelectionStatus {
  isOffered: boolean;
  /** Why the user can't select the “Auto” option. */
  disabledReason?: string;
  /** Why a prompt can't be sent while Auto is selected. */
  refusal?: string;
}

const NO_MODEL = 'Auto has no eligible model. Check model access in Settings.';
const CHECK_FAILED = 'Could not check Auto model access. Try again when the backend is ready.';
const NOT_CHECKED =
  'Auto could not check model access. Try again shortly or choose a model manually.';

/** Returns whether the model picker offers “Auto”, and why “Auto” can't be used at the moment. */
export function getAutomaticModelSelectionStatus(
  availabilityCheck: AutoAvailabilityCheck,
): AutomaticModelSelectionStatus {
  // Doesn't set `refusal` here, because the available models are still being checked. A prompt that is sent now waits
  // for the result.
  if (!availabilityCheck)
    return { isOffered: true, disabledReason: 'Checking available Auto models.' };
  if ('error' in availabilityCheck) {
    return {
      isOffered: true,
      disabledReason: availabilityCheck.error.message || CHECK_FAILED,
      refusal: NOT_CHECKED,
    };
  }
  const { answer } = availabilityCheck;
  if (answer === 'off') return { isOffered: false };
  const classifier = answer.classifier_options?.find(({ id }) => id === CLASSIFIER);
  const isClassifierUnavailable = answer.classifier_options && !classifier?.available;
  if (answer.available && !isClassifierUnavailable) return { isOffered: true };
  const refusal = classifier?.detail || answer.detail || NO_MODEL;
  return { isOffered: true, disabledReason: refusal, refusal };
}

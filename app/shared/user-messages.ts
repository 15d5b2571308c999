export { SERVICE_UNREACHABLE } from '../../base/common/service-unreachable';

/** Messages for the user that both the main process and the window show. */
export const SESSION_EXPIRED = 'Your session has expired. Please sign in again.';

export const CODEX_PAID_PLAN_REQUIRED =
  'Vostrel requires a paid ChatGPT plan to use Codex. Upgrade your plan or connect a paid ChatGPT account, then try again.';
/**
 * Mentions the key as well as the account, because an OpenRouter key can have its own spending
 * limit despite remaining account credits.
 */
export const OPENROUTER_CREDITS_REQUIRED =
  'Vostrel requires OpenRouter credits. Add credits to your OpenRouter account and make sure this key has a remaining spending allowance, then connect again.';
/**
 * Leaves open whether credits exist, so unlike the message above it asks only for another attempt.
 */
export const OPENROUTER_CREDITS_UNAVAILABLE =
  'Could not verify your OpenRouter credits. Please try connecting again.';

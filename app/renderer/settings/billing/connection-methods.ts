import type { CredentialReadiness } from '../../services/cloud/credentials/provider-configuration';

const LABELS = new Map([
  ['chatgpt', 'ChatGPT'],
  ['openrouter', 'OpenRouter'],
  ['api_key', 'an API key'],
]);

/** Returns the names of the ways in which the user can connect a provider of their own. */
export const connectionMethodLabels = (
  readiness: Pick<CredentialReadiness, 'available_connection_methods'> | null,
): string[] =>
  (readiness?.available_connection_methods ?? []).flatMap((method) => LABELS.get(method) ?? []);

export function joinAlternatives(labels: string[]): string {
  if (labels.length < 3) return labels.join(' or ');
  return `${labels.slice(0, -1).join(', ')}, or ${labels.at(-1)}`;
}

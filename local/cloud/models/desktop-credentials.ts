import type { Context } from 'hono';
import { z } from 'zod';
import type { ModelProvider } from './model-catalog';

const timestamp = z.string().nullish();
const providerState = z.object({
  redacted_label: z.string().nullish(),
  validation_status: z.enum(['unverified', 'valid', 'invalid']).catch('unverified'),
  last_validated_at: timestamp,
  updated_at: timestamp,
  /** Null if the key can use all models. */
  available_model_ids: z.array(z.string()).nullish(),
});
const providerStates = z.partialRecord(
  z.enum(['anthropic', 'openai', 'google', 'openrouter']),
  providerState,
);
const machineSchema = z.looseObject({
  claude: z.looseObject({ detected: z.boolean().catch(false), valid: z.boolean().catch(false) }),
  codex: z.looseObject({
    detected: z.boolean().catch(false),
    valid: z.boolean().catch(false),
    subscription_connected: z.boolean().catch(false),
    available_model_ids: z.array(z.string()).nullish().catch(null),
    last_successful_model_discovery_at: timestamp.catch(null),
    checked_at: timestamp.catch(null),
  }),
});

export type MachineState = z.output<typeof machineSchema>;

/**
 * The model providers for which the user has credentials on this computer. The desktop application sends this
 * information with each request, in headers that web pages can't set. It never sends the credentials themselves.
 */
export interface DesktopCredentials {
  providers: z.output<typeof providerStates>;
  machine: MachineState;
}

const nothingFound = (provider: string) => ({
  provider,
  detected: false,
  valid: false,
  source: null,
  detail: null,
  checked_at: null,
});

const EMPTY_MACHINE: MachineState = {
  claude: nothingFound('claude'),
  codex: {
    ...nothingFound('codex'),
    subscription_connected: false,
    model_discovery_status: 'unknown',
  },
  available_connection_methods: ['chatgpt', 'openrouter', 'api_key'],
  checked_at: null,
};

/** Decodes a request header that contains JSON in base64. Returns null if it is missing or invalid. */
function readHeader<Schema extends z.ZodType>(
  c: Context,
  name: string,
  schema: Schema,
): z.output<Schema> | null {
  const text = c.req.header(name);
  if (!text) return null;
  try {
    return schema.parse(JSON.parse(Buffer.from(text, 'base64url').toString()));
  } catch {
    return null;
  }
}

export const readDesktopCredentials = (c: Context): DesktopCredentials => ({
  providers: readHeader(c, 'X-Vostrel-Provider-State', providerStates) ?? {},
  machine: readHeader(c, 'X-Vostrel-Machine-State', machineSchema) ?? EMPTY_MACHINE,
});

export const hasValidKey = ({ providers }: DesktopCredentials, provider: ModelProvider) =>
  providers[provider]?.validation_status === 'valid';

import { act, cleanup, render, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import { createServiceResponse, stubCloudService } from '../services/cloud/service-fixture';
import { useProviderConfig } from './use-provider-config';

const readiness = (discovery: string) => ({
  providers: [{ provider: 'openai', configured: true, validation_status: 'valid' }],
  machine: { codex: { model_discovery_status: discovery } },
  default_model_selection: { provider: 'openai', model_id: 'gpt' },
  model_catalog: [],
});
let answer: unknown;
let reads: () => number;

beforeEach(() => {
  vi.useFakeTimers();
  answer = readiness('cached');
  const { lines } = stubCloudService(() => answer);
  reads = () => lines().filter((line) => line.endsWith('/readiness')).length;
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

const wrapper = ({ children }: { children: ReactNode }) => (
  <AccountQueryClientProvider accountId={null}>{children}</AccountQueryClientProvider>
);

it('refreshes the list of AI providers regularly, and keeps the last one after a failed request', async () => {
  const { result } = renderHook(useProviderConfig, { wrapper });
  expect(result.current).toMatchObject({ providersLoaded: false, readiness: null });
  await pass(100);
  const { availableProviders } = result.current;
  expect(availableProviders).toMatchObject({ openai: true, anthropic: false });

  answer = readiness('success');
  await pass(15_000);
  expect([reads(), result.current.availableProviders]).toEqual([2, availableProviders]);
  expect(result.current.availableProviders).toBe(availableProviders);
  await pass(15_000);
  expect(reads()).toBe(2);

  answer = createServiceResponse({}, 500);
  window.dispatchEvent(new Event('focus'));
  await pass(100);
  expect([reads(), result.current.providersLoaded]).toEqual([3, true]);
  await act(async () => expect(await result.current.refreshCredentialState()).toBeNull());
  expect(result.current.availableProviders).toBe(availableProviders);
});

it('reports a failure until the AI providers are loaded, also while the request is repeated', async () => {
  answer = createServiceResponse({}, 500);
  const { result } = renderHook(useProviderConfig, { wrapper });
  expect(result.current.haveProvidersFailed).toBe(false);
  await pass(100);
  expect(result.current.haveProvidersFailed).toBe(true);

  answer = new Promise((resolve) => setTimeout(resolve, 6000, readiness('success')));
  await pass(5000);
  expect([reads(), result.current.haveProvidersFailed]).toEqual([2, true]);
  await pass(2000);
  expect(result.current).toMatchObject({ haveProvidersFailed: false, providersLoaded: true });
});

const Reader = () => String(useProviderConfig().providersLoaded);

it('loads the providers with one request for all components, even if one is added a little later', async () => {
  const { rerender } = render(<Reader key="first" />, { wrapper });
  await pass(100);
  rerender([<Reader key="first" />, <Reader key="later" />]);
  await pass(100);
  expect(reads()).toBe(1);
  window.dispatchEvent(new Event('focus'));
  await pass(100);
  expect(reads()).toBe(2);
});

import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it, onTestFailed } from 'vitest';
import { SETTING } from '../base/common/setting-names';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { TestApplication, TestCloud } from './application-fixture';
import { eventually, WAIT } from './eventually';
import { openSettings } from './sidebar-steps';
import { createCloudClient, signIn } from './signed-in-window';

let cloud: TestCloud;
let application: TestApplication;

beforeEach(async () => {
  cloud = await TestCloud.start();
  application = await TestApplication.start(cloud.address, {
    [SETTING.checkoutHost]: 'pay.example.com',
  });
  onTestFailed(() => console.log(application.output));
});
afterEach(async () => {
  await application.remove();
  await cloud.stop();
});

const openSection = async (page: Page, name: string) => {
  await page.getByRole('button', { name, exact: true }).press('Enter', WAIT);
  await page.getByRole('heading', { name, exact: true, level: 1 }).waitFor(WAIT);
};

/** The smallest possible image. */
const PICTURE = Buffer.from('R0lGODlhAQABAAAAACwAAAAAAQABAAA=', 'base64');

it('every change to the profile, the login methods and the preferences is saved', async () => {
  const page = await signIn(application, cloud);
  await openSettings(page);
  const name = page.getByRole('textbox', { name: 'Preferred name' });
  const chooser = page.locator('input[type="file"][accept="image/*"]');
  await chooser.setInputFiles({ name: 'a.txt', mimeType: 'text/plain', buffer: PICTURE });
  await name.fill('Ada');
  await name.press('Enter');
  await page.getByText('This file can’t be your profile picture').waitFor(WAIT);
  await chooser.setInputFiles({ name: 'a.gif', mimeType: 'image/gif', buffer: PICTURE });
  const profession = page.getByRole('button', { name: /^Profession/ });
  await profession.press('Enter');
  await page.getByRole('menu', { name: 'Profession' }).waitFor(WAIT);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.type('d');
  await page.keyboard.press('Enter');
  await expect.poll(() => profession.textContent()).toBe('Designer');
  await page.locator('button:focus', { hasText: 'Designer' }).waitFor(WAIT);
  await page.getByRole('button', { name: 'Save changes' }).press('Enter');
  await page.getByRole('button', { name: 'Saved' }).waitFor(WAIT);

  await page.getByRole('button', { name: 'Connect Google' }).press('Enter', WAIT);
  await page.getByText('Connecting…').waitFor(WAIT);
  await cloud.signInAt(await application.openedAddress(), 'host');
  await expect.poll(() => page.getByText('Connected', { exact: true }).count(), WAIT).toBe(2);
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);

  await openSection(page, 'Preferences');
  await page.getByRole('button', { name: /^Default Coding Agent/ }).press('Enter');
  await page.getByRole('menuitemradio', { name: 'Claude' }).press('Enter');
  await page.getByRole('button', { name: 'Back to chat' }).press('Enter');
  const ask = await createCloudClient(cloud);
  await eventually(async () =>
    expect(await ask('GET', '/auth/me/preferences')).toMatchObject({
      preferences: { default_coding_agent: 'claude' },
    }),
  );

  await application.stop();
  await application.resume();
  const later = await application.page();
  await openSettings(later);
  const { user } = (await ask('GET', '/auth/me')) as unknown as { user: object };
  expect(user).toMatchObject({ display_name: 'Ada', profession: 'Designer' });
  const kept = later.getByRole('textbox', { name: 'Preferred name' });
  await expect.poll(() => kept.inputValue()).toBe('Ada');
  await later.locator('.account-picture img').waitFor(WAIT);
  await openSection(later, 'Preferences');
  await later.getByRole('button', { name: 'Default Coding Agent Claude' }).waitFor(WAIT);
  await openSection(later, 'Models');
  await ask('PUT', '/auth/me/preferences', { default_coding_agent: 'codex' });
  await openSection(later, 'Preferences');
  await later.getByRole('button', { name: 'Default Coding Agent Codex' }).waitFor(WAIT);
  expect(await findSeriousAccessibilityProblems(later)).toEqual([]);
});

it('the billing settings show the included usage, and offer credits and plans only if the cloud service sells them', async () => {
  const page = await signIn(application, cloud);
  await openSettings(page);
  await openSection(page, 'Billing');
  await page.getByText('Included usage').waitFor(WAIT);
  expect(await page.getByText('allowance').count()).toBe(0);
  expect(await page.getByText('Vostrel credits').count()).toBe(0);
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);

  const offer = {
    enabled: true,
    can_manage: true,
    can_top_up: true,
    can_redeem_coupon: true,
    balance_usd: 12.5,
    available_usd: 12.5,
    wallet_spend_mode: 'user_choice',
    default_top_up_cents: 2550,
    minimum_top_up_cents: 500,
    maximum_top_up_cents: 50_000,
    top_up_fee_percent: 5,
    top_up_pricing_version: 'v1',
    plan_options: [
      {
        key: 'pro',
        name: 'Pro',
        price: { amount_cents: 2000, interval_count: 1 },
        can_purchase: true,
        lookup_key: 'pro_monthly',
        action_label: 'Choose Pro',
      },
    ],
  };
  const answer = (path: string, body: object, method = 'POST') =>
    cloud.addFault({ kind: 'status', status: 200, path, body, method });
  await answer('/billing/me', offer, 'GET');
  await answer('/billing/checkout', { url: 'https://pay.example.com/credits' });
  await answer('/billing/subscribe', { url: 'https://pay.example.com.evil.example/pro' });
  await answer('/billing/coupons/redeem', {
    status: 'applied',
    benefit: { type: 'wallet_credit', amount_usd: '5' },
  });
  // The button appears after the page has loaded the billing data. The page loads this data when the window gets the
  // focus.
  const refresh = page.getByRole('button', { name: 'Refresh billing' });
  await eventually(async () => {
    await page.evaluate(`dispatchEvent(new Event('focus'))`);
    await refresh.waitFor({ timeout: 2000 });
  });
  await refresh.press('Enter', WAIT);
  await page.getByText(/Platform fee: \$1\.28 · Credits received: \$24\.22/).waitFor(WAIT);
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);

  await page.getByRole('textbox', { name: 'Amount to pay in USD' }).press('Enter');
  expect(await application.openedAddress()).toBe('https://pay.example.com/credits');
  await page.getByRole('button', { name: 'Choose Pro' }).press('Enter');
  await page.getByText('Invalid billing link.').waitFor(WAIT);

  const spending = page.getByRole('switch', { name: 'Use credits automatically' });
  await spending.press('Space');
  await page.getByText('Credits are enabled for eligible requests.').waitFor(WAIT);
  await page.getByRole('textbox', { name: 'Coupon code' }).fill('welcome');
  await page.keyboard.press('Enter');
  await page.getByText('$5.00 in Vostrel credits has been added to your account.').waitFor(WAIT);
});

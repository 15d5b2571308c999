/*
 * Keeps two tables: the computers of each account, and the project folders found on them. Both are
 * written by upserts, so repeated reports from the desktop application refresh a row instead of
 * adding one. A device is identified by account and device_id, a checkout by account, device_id
 * and realpath_key. Saving a checkout also records the runtime of its device, which
 * deviceOfRuntime can then find.
 */
import { randomBytes } from 'node:crypto';
import type Database from 'libsql';
import { createPreparedStatementFactory } from '../statements';

/** A project folder on one of a user's computers, as the desktop application describes it. */
export interface CheckoutFacts {
  device_id: string;
  local_path: string;
  /**
   * Identifies the folder on its device. A save with another key creates another checkout, while a
   * changed local_path merely updates the existing one.
   */
  realpath_key: string;
  git_remote_fingerprint: string;
  git_root_fingerprint: string;
  checkout_kind: string;
  /**
   * If null, the device keeps the runtime it had, but the checkout's own value is overwritten with
   * null.
   */
  origin_runtime_id: string | null;
}

export interface Checkout extends CheckoutFacts {
  id: string;
  /**
   * Set when the folder is first saved. Saving it again under another project doesn't change it.
   */
  project_id: string;
  account_id: string;
}

/**
 * Leaves out the platform, which is stored but not read back here.
 */
export interface Device {
  device_id: string;
  name: string | null;
  origin_runtime_id: string | null;
  runtime_generation: number | null;
}

/**
 * Shared by the queries and the RETURNING clause, so that each yields exactly the fields of
 * Checkout. A field added there must be added here too.
 */
const CHECKOUT =
  'id, project_id, account_id, device_id, local_path, realpath_key, git_remote_fingerprint, git_root_fingerprint, checkout_kind, origin_runtime_id';

/** Stores users' computers, and the folders on them that contain projects. */
export function createCheckoutStore(database: Database.Database, now: () => number) {
  const { one, all, run } = createPreparedStatementFactory(database);
  // Replaces all four descriptive columns, so a null name or platform erases the earlier value.
  const upsertDevice = run(
    `INSERT INTO devices (account_id, device_id, name, platform, origin_runtime_id, runtime_generation)
     VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT (account_id, device_id) DO UPDATE SET name = excluded.name, platform = excluded.platform,
       origin_runtime_id = excluded.origin_runtime_id, runtime_generation = excluded.runtime_generation`,
  );
  // Touches only the runtime, so the name, platform and generation from registerDevice survive. A
  // device that isn't registered yet gets a row here.
  const noteRuntime = run(
    `INSERT INTO devices (account_id, device_id, origin_runtime_id) VALUES (?, ?, ?)
     ON CONFLICT (account_id, device_id) DO UPDATE SET origin_runtime_id = excluded.origin_runtime_id`,
  );
  // On a conflict, id and project_id stay as they were, so references to the checkout remain
  // valid. RETURNING gives the row as stored: if a folder is saved twice, the second call returns
  // the first id, and the newly generated one is discarded.
  const upsertCheckout = one<Checkout>(
    `INSERT INTO checkouts (id, project_id, account_id, device_id, local_path, realpath_key,
       git_remote_fingerprint, git_root_fingerprint, checkout_kind, origin_runtime_id, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (account_id, device_id, realpath_key) DO UPDATE SET local_path = excluded.local_path,
       git_remote_fingerprint = excluded.git_remote_fingerprint,
       git_root_fingerprint = excluded.git_root_fingerprint, checkout_kind = excluded.checkout_kind,
       origin_runtime_id = excluded.origin_runtime_id, updated_at = excluded.updated_at
     RETURNING ${CHECKOUT}`,
  );

  return {
    registerDevice(
      accountId: string,
      deviceId: string,
      device: {
        suggested_name: string | null;
        platform: string | null;
        origin_runtime_id: string | null;
        runtime_generation: number | null;
      },
    ): void {
      const { suggested_name, platform, origin_runtime_id, runtime_generation } = device;
      upsertDevice(
        accountId,
        deviceId,
        suggested_name,
        platform,
        origin_runtime_id,
        runtime_generation,
      );
    },
    device: one<Device>(
      'SELECT device_id, name, origin_runtime_id, runtime_generation FROM devices WHERE account_id = ? AND device_id = ?',
    ),
    deviceOfRuntime: one<Device>(
      'SELECT device_id, name, origin_runtime_id, runtime_generation FROM devices WHERE account_id = ? AND origin_runtime_id = ?',
    ),

    /** Links a folder to a project. If the folder is already linked, its description is updated. */
    saveCheckout(accountId: string, projectId: string, facts: CheckoutFacts): Checkout {
      // Skipped without a runtime, so that a known one isn't erased from the device.
      if (facts.origin_runtime_id) noteRuntime(accountId, facts.device_id, facts.origin_runtime_id);
      // Values are bound by position and must follow the column order of the statement. The id has
      // 24 hexadecimal digits from 12 random bytes. The time goes into updated_at, by which
      // checkoutsOf sorts, so each save moves the folder to the front.
      return upsertCheckout(
        `checkout_${randomBytes(12).toString('hex')}`,
        projectId,
        accountId,
        facts.device_id,
        facts.local_path,
        facts.realpath_key,
        facts.git_remote_fingerprint,
        facts.git_root_fingerprint,
        facts.checkout_kind,
        facts.origin_runtime_id,
        now(),
      ) as Checkout;
    },
    /** Updates the path of a checkout after its folder was moved. Its chats remain linked to it. */
    moveCheckout: run('UPDATE checkouts SET realpath_key = ? WHERE id = ?'),
    checkout: one<Checkout>(`SELECT ${CHECKOUT} FROM checkouts WHERE id = ?`),
    checkoutAt: one<Checkout>(
      `SELECT ${CHECKOUT} FROM checkouts WHERE account_id = ? AND device_id = ? AND realpath_key = ?`,
    ),
    checkoutsOnDevice: all<Checkout>(
      `SELECT ${CHECKOUT} FROM checkouts WHERE account_id = ? AND device_id = ? ORDER BY rowid`,
    ),
    /** Returns a user's checkouts of a project, starting with the one used last. */
    checkoutsOf: all<Checkout>(
      `SELECT ${CHECKOUT} FROM checkouts WHERE project_id = ? AND account_id = ? ORDER BY updated_at DESC`,
    ),
    /** Deletes a user's checkouts of a project. */
    forgetCheckouts: run('DELETE FROM checkouts WHERE project_id = ? AND account_id = ?'),
  };
}

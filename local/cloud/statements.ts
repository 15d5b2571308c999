import type Database from 'libsql';

/** Creates functions that run prepared statements with the given values. */
export function createPreparedStatementFactory(database: Database.Database) {
  return {
    /** Returns a function that reads the first row, or null if there is none. */
    one<Row>(sql: string) {
      const statement = database.prepare(sql);
      return (...values: unknown[]) => (statement.get(...values) as Row | undefined) ?? null;
    },
    all<Row>(sql: string) {
      const statement = database.prepare(sql);
      return (...values: unknown[]) => statement.all(...values) as Row[];
    },
    run(sql: string) {
      const statement = database.prepare(sql);
      return (...values: unknown[]) => statement.run(...values).changes;
    },
  };
}

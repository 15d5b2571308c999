import type Database from 'libsql';

/** Creates functions that run prepared statements with the given values. */
export function createPreparedStatementFactory(database: Database.Database) {
  return {
    /** Returns a function that returns the first row of the query's result, or null if the result has no rows. */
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

import type { Service, StartupContext } from './service';

export type CreatedServices<Entries> = {
  readonly [Name in keyof Entries]: Entries[Name] extends Service<infer Value, never>
    ? Value
    : never;
};

/** Creates the services in the order of the list. Throws if one of them uses a service that comes later. */
export function createServices<
  Entries extends { [Name in keyof Entries]: Service<unknown, CreatedServices<Entries>> },
>(entries: Entries, context: StartupContext): CreatedServices<Entries> {
  const built = new Map<PropertyKey, unknown>();
  const services = new Proxy({} as CreatedServices<Entries>, {
    get(_target, name) {
      if (!built.has(name))
        throw new Error(`The service "${String(name)}" has not been created yet.`);
      return built.get(name);
    },
  });
  for (const [name, { create }] of Object.entries<Service<unknown, CreatedServices<Entries>>>(
    entries,
  )) {
    built.set(name, create(context, services));
  }
  return services;
}

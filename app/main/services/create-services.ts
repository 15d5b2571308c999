import type { Service, StartupContext } from './service';

export type CreatedServices<Entries> = {
  readonly [Name in keyof Entries]: Entries[Name] extends Service<infer Value, never>
    ? Value
    : never;
};

/** Creates the services in the order of the list. Throws if one of them uses a service that comes later. */
export function createApplicationServices<
  ServiceDefinitions extends {
    [Name in keyof ServiceDefinitions]: Service<unknown, CreatedServices<ServiceDefinitions>>;
  },
>(
  serviceDefinitions: ServiceDefinitions,
  context: StartupContext,
): CreatedServices<ServiceDefinitions> {
  const built = new Map<PropertyKey, unknown>();
  const services = new Proxy({} as CreatedServices<ServiceDefinitions>, {
    get(_target, name) {
      if (!built.has(name))
        throw new Error(`The service "${String(name)}" has not been created yet.`);
      return built.get(name);
    },
  });
  for (const [name, { create }] of Object.entries<
    Service<unknown, CreatedServices<ServiceDefinitions>>
  >(serviceDefinitions)) {
    built.set(name, create(context, services));
  }
  return services;
}

/** For tests: a world of the data service of one's own, with a session in it. */
export interface TestWorld {
  name: string;
  /** The answer to the session's start. */
  session: Record<string, any>;
  /** Address of a page in this world, with the session's token. */
  address(page: string, params?: object): string;
  /** Posts a request and reads its JSON answer. */
  ask(page: string, params?: object): Promise<any>;
  /** Asks for trouble, or for an end to it: see the data service's page on testing. */
  control(wishes: Record<string, unknown>): Promise<any>;
  /** What the service has received and how it stands. */
  state(): Promise<any>;
}

const asTexts = (params: object) =>
  new URLSearchParams(Object.entries(params).map(([name, value]) => [name, String(value)]));

export async function openWorld(name = `t${crypto.randomUUID().slice(0, 8)}`): Promise<TestWorld> {
  const base = `${location.origin}/service/w-${name}/`;
  const world: TestWorld = {
    name,
    session: {},
    address: (page, params = {}) => {
      const query = asTexts({ ...(world.session.Candy ? { MX_CANDY: world.session.Candy } : {}), ...params });
      return `${base}${page}${query.size ? `?${query}` : ''}`;
    },
    ask: async (page, params = {}) => {
      const body = asTexts({ MX_CANDY: world.session.Candy ?? '', ...params });
      return (await fetch(base + page, { method: 'POST', body })).json();
    },
    control: async (wishes) =>
      (
        await fetch(`${base}test/set`, {
          method: 'POST',
          body: JSON.stringify(wishes),
          headers: { 'content-type': 'application/json' },
        })
      ).json(),
    state: async () => (await fetch(`${base}test/state`)).json(),
  };
  const key = (await world.ask('admin/getsik.aspx', { secret: false })).Response.Success.message;
  world.session = (await world.ask('InitSession.aspx', { sik: key })).Response;
  return world;
}

/** The data service as somebody else sees it, and trouble with it on request. */
export class Service {
  constructor(address, world) {
    this.base = new URL(`service/w-${world}/`, address);
  }

  async ask(page, params = {}) {
    const answer = await fetch(new URL(page, this.base), {
      method: 'POST',
      body: new URLSearchParams(params),
    });
    return answer.json();
  }

  control(wishes) {
    return fetch(new URL('test/set', this.base), {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(wishes),
    });
  }

  /** All rows of a layer, none where nobody has made that layer yet. */
  async rows(datasource, query = '') {
    const key = (await this.ask('admin/getsik.aspx')).Response.Success.message;
    const { Candy } = (await this.ask('InitSession.aspx', { sik: key })).Response;
    const { Response } = await this.ask('GetQuery.aspx', {
      MX_CANDY: Candy,
      datasource,
      query,
      maxRecords: -1,
    });
    const rows = [Response.Results?.Data?.Row ?? []].flat();
    // A photo in a section stands there as a whole, any other in a file of its own.
    const addressOf = (photo) =>
      photo.startsWith('data:') ? photo : new URL(`${photo}&MX_CANDY=${Candy}`, this.base);
    return {
      rows,
      read: async (photo) => Buffer.from(await (await fetch(addressOf(photo))).arrayBuffer()),
    };
  }
}

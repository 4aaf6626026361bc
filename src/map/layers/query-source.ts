/** A query of the data service whose geometries choose what is drawn. */
interface QuerySource {
  host: string;
  service: string;
  datasource?: string;
  query: { [name: string]: string };
}

/** Takes the address of a query apart. Pieces that are no pair of name and value are left out. */
export function readSourceAddress(address: string): QuerySource {
  const [place, pairs = ''] = address.replace(/^https?:\/\//i, '').split(/\?(.*)/s);
  const slash = place.indexOf('/');
  const source: QuerySource = {
    host: slash < 0 ? place : place.slice(0, slash),
    service: slash < 0 ? '' : place.slice(slash),
    query: {},
  };
  const query: [string, string][] = [];
  for (const pair of pairs.split('&')) {
    const [name, value, ...others] = pair.split('=');
    if (!name || value === undefined || others.length > 0) continue;
    if (name.toLowerCase() === 'datasource') source.datasource = value;
    else query.push([name, value]);
  }
  source.query = Object.fromEntries(query);
  return source;
}

/**
 * Files on the data service may hold addresses of the machines on which they were written. Such an address is
 * opened on the production host instead. A host that is not set is not rewritten.
 */
export const windowAddressSettings = {
  /** Followed by a port of two digits or more. */
  loopbackHost: 'localhost',
  /** Followed by a port. */
  clusterHost: '',
  /** Followed by "/" and a number. */
  developmentHost: '',
  productionHost: '',
};

function replaceHost(address: string, host: string, behind: string): string {
  const { productionHost } = windowAddressSettings;
  if (!host || !productionHost) return address;
  const literalHost = host.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  return address.replace(new RegExp(literalHost + behind, 'gi'), () => productionHost);
}

function rewriteWindowAddress(address: string): string {
  const { loopbackHost, clusterHost, developmentHost } = windowAddressSettings;
  const withoutLoopback = replaceHost(address, loopbackHost, ':\\d{2,}');
  const withoutCluster = replaceHost(withoutLoopback, clusterHost, ':\\d+');
  return replaceHost(withoutCluster, developmentHost, '/\\d+');
}

/** Lets every address that the page opens in a window pass through `rewriteWindowAddress` first. */
export function installWindowAddressRewrite(page: Pick<Window, 'open'>): void {
  const openWindow = page.open;
  page.open = (address, ...others) =>
    openWindow.call(page, address == null ? address : rewriteWindowAddress(String(address)), ...others);
}

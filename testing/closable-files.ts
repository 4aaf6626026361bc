/** For tests, in the databases' own thread: closes their files when a message comes, as a browser may do behind a resting app. */
const files: { close(): void }[] = [];
const handles = FileSystemFileHandle.prototype as unknown as {
  createSyncAccessHandle(): Promise<{ close(): void }>;
};
const { createSyncAccessHandle: openFile } = handles;
handles.createSyncAccessHandle = async function () {
  const file = await openFile.call(this);
  files.push(file);
  return file;
};
new BroadcastChannel('close files').onmessage = () => {
  for (const file of files) file.close();
};

export {};

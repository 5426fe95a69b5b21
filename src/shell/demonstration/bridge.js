// The page bridge script: runs before the page's own, and finds `port`.
globalThis.port = port;
globalThis.bootstrap = port.ask("bootstrap");

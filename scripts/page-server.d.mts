export function startPageServer(cloud: string): Promise<{
  address: string
  close(): Promise<void>
}>

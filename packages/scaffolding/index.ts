export * from './framework-events'
export * from './method-stubs'

// Code around forms that the samples lack: the methods that nearly every real form has, the extension classes of forms
// and tables, and the classes that open forms.

/** Real forms nearly always have all of these, so each name has thousands of methods. */
const FORM_METHODS: Record<string, string> = {
  init: `super();

        DemoRentalService service = DemoRentalService::construct();
        element.design().caption(strFmt("%1", element.args().name()));`,
  run: `super();

        if (!element.args().caller())
        {
            element.close();
        }`,
  close: `FormRun caller = element.args().caller();

        super();

        if (caller)
        {
            caller.run();
        }`,
}

/** Adds the methods that a form lacks behind its class declaration. */
export function completeForm(xml: string): string {
  const [own = ''] = xml.split('</Methods>', 1)
  const added = Object.entries(FORM_METHODS).flatMap(([name, body]) =>
    own.includes(`<Name>${name}</Name>`) ? [] : methodXml(name, body),
  )
  return xml.replace('</Method>\n', (end) => end + added.join(''))
}

/** More classes of the template package, by their paths. */
export const FORM_CLASSES = [
  classFile(
    'DemoRentalTableForm_DemoFleet_Extension',
    `[ExtensionOf(formStr(DemoRentalTable))]
final class DemoRentalTableForm_DemoFleet_Extension
{
    private DemoFleetSetup setup;
}`,
    {
      init: `next init();

        setup = new DemoFleetSetup();
        setup.run();
        DemoRentalTable_ds.init();`,
      run: `next run();

        this.showBranches();`,
      close: `next close();`,
      showBranches: `FormRun branches = classFactory.formRunClass(new Args(formStr(DemoBranchTable)));

        branches.init();
        branches.run();
        branches.wait();`,
    },
  ),
  classFile(
    'DemoVehicleTable_DemoFleet_Extension',
    `[ExtensionOf(tableStr(DemoVehicleTable))]
final class DemoVehicleTable_DemoFleet_Extension
{
}`,
    {
      insert: `next insert();

        DemoVehicleTable::find(this.VehicleId).initDemoClass();`,
      initDemoClass: `DemoVehicleClass vehicleClass;

        vehicleClass.initValue();
        this.update();`,
      // A new method with a name that thousands of others have.
      run: `this.initDemoClass();`,
    },
  ),
  classFile(
    'DemoFleetForms',
    `public class DemoFleetForms
{
    private FormRun formRun;
    private DemoOverdueRentalTask task;
}`,
    {
      openVehicles: `Args args = new Args(formStr(DemoVehicleTable));

        formRun = classFactory.formRunClass(args);
        formRun.init();
        formRun.run();
        formRun.wait();`,
      closeAll: `Dialog dialog = new Dialog("@DemoFleet:Vehicles");

        if (dialog.run())
        {
            task.run();
            new DemoFleetSetup().run();
            this.lastOpened().close();
        }`,
      lastOpened: `QueryRun queryRun = new QueryRun(queryStr(DemoOpenRentals));

        queryRun.init();
        SysFormRun::construct(formRun).init();
        formRun.dataSource(1).init();`,
    },
  ),
]

function classFile(name: string, declaration: string, methods: Record<string, string>) {
  const text = `<?xml version="1.0" encoding="utf-8"?>
<AxClass xmlns:i="http://www.w3.org/2001/XMLSchema-instance">
	<Name>${name}</Name>
	<SourceCode>
		<Declaration><![CDATA[
${declaration}
]]></Declaration>
		<Methods>
${Object.entries(methods)
  .map(([method, body]) => methodXml(method, body))
  .join('')}		</Methods>
	</SourceCode>
</AxClass>
`
  return { path: `DemoFleet/AxClass/${name}.xml`, text }
}

function methodXml(name: string, body: string): string {
  return `			<Method>
				<Name>${name}</Name>
				<Source><![CDATA[
    public void ${name}()
    {
        ${body}
    }

]]></Source>
			</Method>
`
}
